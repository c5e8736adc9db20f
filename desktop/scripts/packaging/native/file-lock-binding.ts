// Compiles the file-lock addon for Electron, in a disposable copy of its sources, and installs only the
// result into the addon's `prebuilds` folder.
import { randomUUID } from 'node:crypto'
import {
  copyFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../../src/base/application-archive.ts'
import { removeVariables } from '../../../src/base/script-mode.ts'
import { isOneOf } from '../../../src/contracts/records.ts'
import { runChildSync, runCommand, toolEntry } from '../../command.ts'
import { PACKAGE_ROOT } from '../../package-root.ts'
import { packageVersion, resolveRuntimePackageRoot } from '../closure/installed-packages.ts'
import { distributionWithHeaders } from '../distribution.ts'
import { withoutSigningCredentials } from '../environment.ts'
import { FILE_LOCK_ADDON, fileLockPrebuild } from './inventory.ts'

/**
 * Any other installed version is refused in `installedInputs`, so an upgrade of the addon has to
 * change this too.
 */
export const FILE_LOCK_ADDON_VERSION = '2.1.1'

/**
 * Used only when `distributionWithHeaders` finds no local headers.
 */
const ELECTRON_HEADERS = 'https://electronjs.org/headers'
/**
 * Just these are copied, so an earlier `build` folder of the addon never gets into the new build.
 */
const SOURCE_FILES = ['binding.gyp', 'fs-ext.cc', 'package.json']
/**
 * `win32` is listed although nothing is built for it: `targetOf` has to accept it before it can be
 * answered with `not-required`.
 */
const PLATFORMS = ['darwin', 'linux', 'win32'] as const
const ARCHITECTURES = ['arm64', 'x64'] as const

type Architecture = (typeof ARCHITECTURES)[number]

export interface NativeBuildInvocation {
  readonly command: string
  readonly args: readonly string[]
  readonly cwd: string
  readonly env: NodeJS.ProcessEnv
}

/**
 * Every option may be left out. The paths and the Electron version then come from the installed
 * packages, the rest from the running process.
 */
export interface PrepareFileLockBindingOptions {
  readonly platform?: string
  readonly arch?: string
  readonly hostPlatform?: string
  readonly desktopRoot?: string
  readonly addonRoot?: string
  /** The `nan` package, whose headers the addon includes. */
  readonly nanRoot?: string
  readonly nodeGypEntry?: string
  readonly nodeExecutable?: string
  readonly electronVersion?: string
  readonly env?: NodeJS.ProcessEnv
  /** Must throw when the build fails. */
  readonly runBuild?: (invocation: NativeBuildInvocation) => void
  readonly log?: (line: string) => void
}

/**
 * Check `status` first: `path` and `abi` exist only after a real build.
 */
export type PrepareFileLockBindingResult =
  | { status: 'not-required'; platform: 'win32'; arch: Architecture }
  | {
      status: 'prepared'
      path: string
      platform: 'darwin' | 'linux'
      arch: Architecture
      electronVersion: string
      abi: string
    }

/**
 * Nothing is written to the addon's folder until the build has succeeded and both the compiled
 * file and its record have passed their checks. A failure before that leaves an earlier prebuild
 * as it was.
 */
export function prepareFileLockBinding(
  options: PrepareFileLockBindingOptions = {},
): PrepareFileLockBindingResult {
  const { platform, arch } = targetOf(options)
  // This comes before `installedInputs`, so on Windows neither the addon, `nan` nor node-gyp has
  // to be installed.
  if (platform === 'win32') {
    options.log?.(
      `The file-lock binding is not required on Windows (${platform}-${arch}): the session store uses a native named semaphore.`,
    )
    return { status: 'not-required', platform, arch }
  }

  const { addonRoot, nanRoot, nodeGypEntry, electronVersion } = installedInputs(options)
  const { env = process.env, nodeExecutable = process.execPath, runBuild = runNativeBuild } = options
  const temporary = mkdtempSync(join(tmpdir(), 'tovu-file-lock-'))
  try {
    const copy = join(temporary, FILE_LOCK_ADDON)
    copySources(addonRoot, nanRoot, copy)
    // Local headers win over the download. node-gyp takes them as `--nodedir`, and a download
    // address as `--dist-url`.
    const ownHeaders = distributionWithHeaders(env)
    const headers = ownHeaders ? `--nodedir=${ownHeaders}` : `--dist-url=${ELECTRON_HEADERS}`
    const request = ['rebuild', '--release', '--runtime=electron', `--target=${electronVersion}`]
    const args = [nodeGypEntry, ...request, headers, `--arch=${arch}`]
    runBuild({ command: nodeExecutable, args, cwd: copy, env: buildEnvironment(env) })

    const compiled = requireFile('the compiled addon', join(copy, 'build', 'Release', 'fs_ext.node'))
    // The ABI comes from the build's own record and becomes part of the file name: 148 on
    // linux-x64 gives `prebuilds/linux-x64/electron.abi148.node`.
    const abi = builtAbi(requireFile('the build record', join(copy, 'build', 'config.gypi')), arch)
    const path = resolve(addonRoot, fileLockPrebuild(platform, arch, abi))
    install(compiled, path)
    options.log?.(
      `Prepared ${FILE_LOCK_ADDON} ${FILE_LOCK_ADDON_VERSION} for Electron ${electronVersion}, ${platform}-${arch}, ABI ${abi}: ${path}`,
    )
    return { status: 'prepared', path, platform, arch, electronVersion, abi }
  } finally {
    // Runs after success as well as failure. By then `install` has copied the result out of this
    // folder.
    rmSync(temporary, { recursive: true, force: true })
  }
}

/**
 * Settles the target, or throws before any folder is made. `x86_64` is taken as another spelling
 * of `x64`, but an error names the architecture as it was given.
 */
function targetOf(options: PrepareFileLockBindingOptions) {
  const { platform = process.platform, hostPlatform = process.platform, arch: given = process.arch } = options
  const arch = given === 'x86_64' ? 'x64' : given
  if (!isOneOf(ARCHITECTURES, arch)) {
    throw new Error(`the file-lock binding is built for ${ARCHITECTURES.join(' or ')}, not for ${given}`)
  }
  if (!isOneOf(PLATFORMS, platform)) throw new Error(`the file-lock binding is not built for ${platform}`)
  // This holds for Windows too: `win32` on a Linux host throws and does not return `not-required`.
  if (platform !== hostPlatform) {
    throw new Error(
      `the file-lock binding is compiled only on its own platform: target ${platform}, host ${hostPlatform}`,
    )
  }
  return { platform, arch }
}

function installedInputs(options: PrepareFileLockBindingOptions) {
  const owner = resolve(options.desktopRoot ?? PACKAGE_ROOT, 'package.json')
  // A default is evaluated only when its option is undefined, so a caller who passes all four
  // needs no installed packages under `owner`.
  const {
    addonRoot = resolveRuntimePackageRoot(FILE_LOCK_ADDON, owner),
    nanRoot = resolveRuntimePackageRoot('nan', owner),
    nodeGypEntry = toolEntry('node-gyp', 'node-gyp', owner),
    electronVersion = packageVersion(resolveRuntimePackageRoot('electron', owner)),
  } = options
  const version = packageVersion(addonRoot)
  if (version !== FILE_LOCK_ADDON_VERSION) {
    throw new Error(`${FILE_LOCK_ADDON} ${FILE_LOCK_ADDON_VERSION} is required; found ${version}`)
  }
  return { addonRoot, nanRoot, nodeGypEntry: requireFile('node-gyp', nodeGypEntry), electronVersion }
}

function requireFile(what: string, path: string): string {
  // A missing path gives undefined instead of an exception, so it ends in the same message as a
  // folder in the file's place.
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) throw new Error(`${what} is missing: ${path}`)
  return path
}

function copySources(addonRoot: string, nanRoot: string, copy: string): void {
  mkdirSync(copy)
  for (const name of SOURCE_FILES) copyFileSync(requireFile(name, join(addonRoot, name)), join(copy, name))
  // Node's module lookup, starting from the copy, finds `nan` here without the workspace around
  // it.
  cpSync(nanRoot, join(copy, INSTALLED_PACKAGES_FOLDER, 'nan'), { recursive: true })
}

function buildEnvironment(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const copy = withoutSigningCredentials(env)
  // node-gyp puts this setting above its arguments, and would build for the machine's own Node instead.
  removeVariables(copy, ['NPM_CONFIG_NODEDIR'])
  return copy
}

function runNativeBuild({ command, args, cwd, env }: NativeBuildInvocation): void {
  runChildSync(command, args, cwd, env)
}

/** What the build tool really built, by its own record. */
function builtAbi(recordPath: string, expected: Architecture): string {
  // The record is not strict JSON, so the two values are picked out by pattern, with either kind
  // of quotes. Both `'node_module_version': 148` and `"node_module_version": "148"` give the text
  // `148`.
  const record = readFileSync(recordPath, 'utf8')
  const abi = /['"]node_module_version['"]\s*:\s*['"]?(\d+)/.exec(record)?.[1]
  if (!abi) throw new Error(`${recordPath} names no module ABI`)
  const arch = /['"]target_arch['"]\s*:\s*['"]([^'"]+)['"]/.exec(record)?.[1]
  // A record without an architecture fails here as well, since undefined never equals the expected
  // one.
  if (arch !== expected) {
    throw new Error(
      `the file-lock binding was built for ${arch ?? 'no recorded architecture'}; expected ${expected}`,
    )
  }
  return abi
}

/** In one step, so that a loader never sees half a file. */
function install(compiled: string, path: string): void {
  // The staged file lies in the target's own folder, because a rename is a single step only within
  // one file system. The process number and the UUID keep parallel runs from sharing a file.
  const staged = join(dirname(path), `.${basename(path)}.${process.pid}.${randomUUID()}.tmp`)
  mkdirSync(dirname(path), { recursive: true })
  try {
    copyFileSync(compiled, staged)
    renameSync(staged, path)
  } finally {
    // After a successful rename there is nothing left to remove, and `force` makes that no error.
    rmSync(staged, { force: true })
  }
}

// Builds only when run as a script; an import does nothing.
if (import.meta.main) await runCommand(() => prepareFileLockBinding({ log: console.log }))
