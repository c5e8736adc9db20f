/*
 * Checks the values of one terminal, then writes the scripts it runs from: a `bin` folder of
 * command shims, with the start-up and welcome scripts beside it. The checks come before the first
 * folder is made, and the platform then picks one of two writers. Both writers put each file down
 * through `replacePrivateFile`. The texts come from the script modules; paths, file modes and the
 * order of writing are settled here. The returned paths are what the launch builds its command and
 * environment from.
 */
import { randomUUID } from 'node:crypto'
import { basename, join } from 'node:path'
import { sha256 } from '../../base/sha256.ts'
import {
  EXECUTABLE_FILE_MODE,
  ensurePrivateDirectory,
  PRIVATE_FILE_MODE,
  replaceFile,
} from '../../base/state-file.ts'
import { desktopError } from '../../contracts/errors.ts'
import { isOneOf } from '../../contracts/records.ts'
import { assertDesktopProfileName } from '../../profiles/catalog/profile-name.ts'
import { assertScriptValue, assertScriptValues } from '../script-text.ts'
import { bashStartup, macosShims, macosWelcome, zshStartup } from './macos-scripts.ts'
import type { DesktopTerminalFiles, DesktopTerminalPlatform, DesktopTerminalValues } from './values.ts'
import { commandPromptWelcome, powerShellWelcome, windowsShims } from './windows-scripts.ts'

const TERMINAL_PLATFORMS: readonly DesktopTerminalPlatform[] = ['darwin', 'win32']

/** One folder for each profile, so that an open terminal stays on its profile after a switch. */
export function desktopTerminalStateDirectory(userDataDir: string, profileName: string): string {
  assertScriptValue('terminal user data directory', userDataDir)
  assertDesktopProfileName(profileName)
  // The same name gives the same folder on each call, so a second terminal of a profile rewrites
  // the files of the first.
  return join(userDataDir, 'cli', sha256(profileName))
}

/** Writes all files anew. A refused value creates nothing. */
export function prepareDesktopTerminalFiles(values: DesktopTerminalValues): DesktopTerminalFiles {
  const { platform, stateDir } = values
  if (!isOneOf(TERMINAL_PLATFORMS, platform)) throw desktopError(`terminal is unsupported on ${platform}`)
  assertDesktopProfileName(values.profileName)
  assertScriptValues('terminal', {
    'application executable': values.appExecutable,
    'tovu bootstrap': values.tovuBootstrapPath,
    'pnpm entry': values.pnpmBinPath,
    'shell platform version': values.shellPlatformVersion,
    'profile directory': values.profileDir,
    'Kelmar home': values.homeDir,
    'state directory': stateDir,
    'product version': values.productVersion,
  })

  const shimDir = join(stateDir, 'bin')
  // The parent comes first, because `bin` lies inside it.
  for (const path of [stateDir, shimDir]) {
    ensurePrivateDirectory(path, () =>
      desktopError(`terminal state path is not a private directory: ${path}`),
    )
  }
  // The Windows writer gets no values, since its scripts read them from the environment when they
  // run.
  return platform === 'win32' ? writeWindowsFiles(stateDir, shimDir) : writeMacosFiles(values, shimDir)
}

function writeMacosFiles(values: DesktopTerminalValues, shimDir: string): DesktopTerminalFiles {
  const { stateDir, homeDir } = values
  const shims = writeShims(shimDir, macosShims(values), '', EXECUTABLE_FILE_MODE)
  replacePrivateFile(join(stateDir, '.zshrc'), zshStartup(homeDir, shimDir))
  // Bash is given this path by name, so it goes into the welcome script below. Zsh instead looks
  // for `.zshrc` in a folder, which fixes that file's name.
  const bashStartupPath = replacePrivateFile(join(stateDir, 'bashrc'), bashStartup(homeDir, shimDir))
  const welcome = macosWelcome(values, shimDir, bashStartupPath)
  const welcomePath = replacePrivateFile(join(stateDir, 'welcome.command'), welcome, EXECUTABLE_FILE_MODE)
  return { ...shims, welcomePath }
}

function writeWindowsFiles(stateDir: string, shimDir: string): DesktopTerminalFiles {
  return {
    ...writeShims(shimDir, windowsShims(), '.cmd', PRIVATE_FILE_MODE),
    welcomePath: replacePrivateFile(join(stateDir, 'welcome.ps1'), powerShellWelcome()),
    windowsCmdWelcomePath: replacePrivateFile(join(stateDir, 'welcome.cmd'), commandPromptWelcome()),
  }
}

type Shims = Record<'tovu' | 'pnpm' | 'node', string>

function writeShims(shimDir: string, shims: Shims, extension: string, mode: number) {
  // With `.cmd`, `tovu` becomes `bin/tovu.cmd`, which Windows runs by its extension; on macOS the
  // bare name needs the executable mode.
  const write = (name: keyof Shims) => replacePrivateFile(join(shimDir, name + extension), shims[name], mode)
  return { shimDir, tovuShimPath: write('tovu'), pnpmShimPath: write('pnpm'), nodeShimPath: write('node') }
}

/** A shell that is just starting reads the old text or the new, never a part. Returns the path. */
export function replacePrivateFile(path: string, text: string, mode = PRIVATE_FILE_MODE): string {
  // The process id and a random part keep two launches from sharing a temporary file: `bashrc` is
  // first written as `.bashrc.<pid>.<uuid>.tmp`.
  replaceFile(path, text, { mode, temporaryName: `.${basename(path)}.${process.pid}.${randomUUID()}.tmp` })
  return path
}
