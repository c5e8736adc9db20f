// Starts an installed application with the same two smokes that a freshly packaged one must pass.
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { DESKTOP_EXECUTABLE_NAME } from '../../src/base/identity.ts'
import { errorMessage } from '../../src/contracts/errors.ts'
import {
  ARCH,
  type PackagedRuntimeContext,
  resolvePackagedExecutablePath,
} from '../packaging/gates/layout.ts'
import { type PackagedScriptSmoke, smokePackagedScriptRuntime } from '../packaging/smokes/command-smoke.ts'
import { type PackagedHostSmoke, smokePackagedHostChild } from '../packaging/smokes/host-smoke.ts'
import { packagedRuntimeRunnable } from '../packaging/smokes/runnable.ts'
import { endWithReport } from './report.ts'

/**
 * The error is null exactly when success is true. Both paths are empty strings when the command
 * line was refused.
 */
export interface InstalledWindowsRuntimeProbe {
  readonly installRoot: string
  readonly executable: string
  readonly success: boolean
  readonly error: string | null
}

/**
 * The defaults are the real smokes and the current host; tests replace them to run without
 * Windows.
 */
export interface InstalledWindowsProbeOptions {
  readonly smoke?: PackagedScriptSmoke
  readonly hostSmoke?: PackagedHostSmoke
  readonly platform?: string
  readonly arch?: string
}

const ROOT_OPTION = '--install-root'

/** Never rejects: every failure is in the report. */
export async function probeInstalledWindowsRuntime(
  folder: string,
  {
    smoke = smokePackagedScriptRuntime,
    hostSmoke = smokePackagedHostChild,
    platform = process.platform,
    arch = process.arch,
  }: InstalledWindowsProbeOptions = {},
): Promise<InstalledWindowsRuntimeProbe> {
  const installRoot = resolve(folder)
  // Describes the installation as if it had just been packaged. The target is fixed to Windows on
  // x64, whatever the host is, so that the runnable check below compares the two.
  const context: PackagedRuntimeContext = {
    appOutDir: installRoot,
    targetPlatform: 'win32',
    arch: ARCH.x64,
    packager: { executableName: DESKTOP_EXECUTABLE_NAME, productFilename: DESKTOP_EXECUTABLE_NAME },
  }
  const executable = resolvePackagedExecutablePath(context)
  try {
    // The host is judged before the disk, so that another platform is named as the reason even if
    // the executable is missing too.
    if (platform !== 'win32')
      throw new Error('installed Windows runtime probe requires a native Windows host')
    if (!existsSync(executable)) throw new Error(`installed executable is missing: ${executable}`)
    // The smokes skip such a package without a word, which would pass for a successful start.
    if (!packagedRuntimeRunnable(context, { platform, arch })) {
      throw new Error(`installed Windows runtime probe requires an x64 host; found ${arch}`)
    }
    smoke(context)
    // The await has to stay inside the try: a promise returned without it would reject past the
    // catch and leave no report.
    await hostSmoke(context)
    return { installRoot, executable, success: true, error: null }
  } catch (cause) {
    return { installRoot, executable, success: false, error: errorMessage(cause) }
  }
}

async function probeCommandLine(args: readonly string[]): Promise<InstalledWindowsRuntimeProbe> {
  const refused = (error: string) => ({ installRoot: '', executable: '', success: false, error })
  const position = args.indexOf(ROOT_OPTION)
  // When the option comes last, the index runs past the end and folder is undefined, which leads
  // to the usage message.
  const folder = position < 0 ? undefined : args[position + 1]
  if (!folder) return refused(`usage: probe-installed.ts ${ROOT_OPTION} <directory>`)
  // Everything but the option and its value is refused. For `--install-root a b` the positions 0
  // and 1 are used and `b` is reported; a repeated option is caught the same way.
  const other = args.find((_, index) => index !== position && index !== position + 1)
  if (other !== undefined) return refused(`unexpected argument: ${other}`)
  return probeInstalledWindowsRuntime(folder)
}

if (import.meta.main) {
  const report = await probeCommandLine(process.argv.slice(2))
  endWithReport(report, report.success)
}
