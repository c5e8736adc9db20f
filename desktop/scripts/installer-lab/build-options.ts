/*
 * Turns the command line and the environment into the one options object that the A/B build works
 * from. Arguments are checked first, the label before unknown ones, and only then is the rest
 * gathered. Host facts, the clock, the token source, the child runner and the log all travel as
 * values, so a caller can spread the result and replace any of them.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { type ChildRunner, runChildSync } from '../command.ts'
import { PACKAGE_ROOT, WORKSPACE_ROOT } from '../package-root.ts'
import { resolveRuntimePackageRoot } from '../packaging/closure/installed-packages.ts'
import { hasPackageGatePassed, packagerEntry, windowsCommandInterpreter } from '../packaging/packager.ts'
import { LABEL_PATTERN, laboratoryRoot } from './layout.ts'
import { WINDOWS_NSIS_AB_BUILDER_VERSION, type WindowsNsisAbSkipCheckSource } from './manifest.ts'

export const PACKAGER_PACKAGE = 'electron-builder'
export const PACKAGER_LIBRARY_PACKAGE = 'app-builder-lib'

export interface WindowsNsisAbBuildOptions {
  readonly platform: NodeJS.Platform
  readonly arch: string
  readonly runtimeVersion: string
  readonly env: NodeJS.ProcessEnv
  readonly workspaceRoot: string
  readonly desktopRoot: string
  readonly outputRoot: string
  readonly builderCli: string
  readonly packagerRoot: string
  readonly packagerLibraryRoot: string
  readonly packagerPatch: string
  readonly commandShell: string
  readonly gitExecutable: string
  readonly runtimeExecutable: string
  /**
   * States the same decision as `skipCheckSource`: false belongs with 'none', true with any other
   * source. The build refuses a pair that disagrees.
   */
  readonly skipCheck: boolean
  readonly skipCheckSource: WindowsNsisAbSkipCheckSource
  readonly now: () => Date
  readonly randomToken: () => string
  readonly run: ChildRunner
  readonly log: (line: string) => void
}

/**
 * The equals sign belongs to the option, so `--label a` given as two arguments is refused as
 * unknown.
 */
const LABEL_OPTION = '--label='
const SKIP_OPTION = '--skip-check'

export function createWindowsNsisAbBuildOptions(
  args: readonly string[],
  env: NodeJS.ProcessEnv = process.env,
): WindowsNsisAbBuildOptions {
  const label = parseLabel(args)
  const unknown = args.find((arg) => arg !== SKIP_OPTION && !arg.startsWith(LABEL_OPTION))
  if (unknown !== undefined) throw new Error(`unknown argument: ${unknown}`)
  const source = skipCheckSource(args.includes(SKIP_OPTION), hasPackageGatePassed(env))

  return {
    platform: process.platform,
    arch: process.arch,
    runtimeVersion: process.versions.node,
    env,
    workspaceRoot: WORKSPACE_ROOT,
    desktopRoot: PACKAGE_ROOT,
    outputRoot: join(laboratoryRoot(PACKAGE_ROOT), label),
    builderCli: packagerEntry(),
    packagerRoot: resolveRuntimePackageRoot(PACKAGER_PACKAGE),
    packagerLibraryRoot: resolveRuntimePackageRoot(PACKAGER_LIBRARY_PACKAGE),
    packagerPatch: join(
      WORKSPACE_ROOT,
      'patches',
      `${PACKAGER_LIBRARY_PACKAGE}@${WINDOWS_NSIS_AB_BUILDER_VERSION}.patch`,
    ),
    commandShell: windowsCommandInterpreter(env),
    gitExecutable: 'git.exe',
    runtimeExecutable: process.execPath,
    skipCheck: source !== 'none',
    skipCheckSource: source,
    now: () => new Date(),
    // 16 bytes give 32 hexadecimal digits. Each installer run asks for a token of its own.
    randomToken: () => randomBytes(16).toString('hex'),
    run: runChildSync,
    log: console.log,
  }
}

/**
 * The label becomes the name of the output folder. 'current' stands in only when the option is
 * absent: `--label=` yields an empty label, which is tested against the pattern and refused.
 */
function parseLabel(args: readonly string[]): string {
  const labels = args
    .filter((arg) => arg.startsWith(LABEL_OPTION))
    .map((arg) => arg.slice(LABEL_OPTION.length))
  if (labels.length > 1) throw new Error('--label may only be provided once')
  const [label = 'current'] = labels
  if (LABEL_PATTERN.test(label)) return label
  throw new Error('--label must contain only letters, digits, dots, underscores, and hyphens')
}

/**
 * Keeps both reasons when both apply, so that the manifest can tell why the gate did not run.
 */
function skipCheckSource(byOption: boolean, byVariable: boolean): WindowsNsisAbSkipCheckSource {
  if (byOption) return byVariable ? '--skip-check + TOVU_PACKAGE_CHECK_ALREADY_RAN' : '--skip-check'
  return byVariable ? 'TOVU_PACKAGE_CHECK_ALREADY_RAN' : 'none'
}
