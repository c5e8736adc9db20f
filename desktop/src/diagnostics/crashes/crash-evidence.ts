/*
 * Sets up crash evidence at application start: local dumps first, then the marker of the active
 * run. The two steps are guarded separately, so a reporter that fails does not prevent tracking,
 * and neither can stop the start. A marker left by an earlier run is logged, and the returned
 * function clears this run's marker on an orderly exit.
 */
import { errorLog, orLogFailure } from '../../base/error-log.ts'
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import {
  beginDesktopRun,
  type DesktopRunRecord,
  desktopActiveRunPath,
  type UnreadableDesktopRun,
} from './active-run.ts'

export interface DesktopCrashReporter {
  /**
   * The literal type false makes the compiler refuse a call that would turn uploading on.
   */
  start(options: { productName: string; uploadToServer: false; globalExtra: Record<string, string> }): void
}

export interface DesktopCrashMetadata {
  readonly productName: string
  readonly version: string
  readonly platform: string
  readonly arch: string
}

export interface DesktopCrashEvidenceOptions {
  readonly userDataDir: string
  readonly appVersion: string
  readonly crashReporter: DesktopCrashReporter
  readonly logger: DesktopLogger
}

/** Dumps may hold process memory, so they stay on this machine. */
export function startDesktopCrashReporting(
  reporter: DesktopCrashReporter,
  { productName, version, platform, arch }: DesktopCrashMetadata,
): void {
  reporter.start({ productName, uploadToServer: false, globalExtra: { appVersion: version, platform, arch } })
}

/**
 * Starts the crash reporter, marks this run as active and reports a previous run that ended badly. The result
 * marks this run as ended in order. Failures of either are only logged.
 */
export function startDesktopCrashEvidence(options: DesktopCrashEvidenceOptions): () => void {
  const { userDataDir, appVersion: version, crashReporter, logger } = options
  const log = errorLog(logger)

  const { platform, arch, pid } = process
  orLogFailure(logger, 'local crash reporting unavailable', () =>
    startDesktopCrashReporting(crashReporter, { productName: DESKTOP_PRODUCT_NAME, version, platform, arch }),
  )
  // Gives undefined when the marker cannot be read or written, which is why run is treated as
  // optional below.
  const run = orLogFailure(logger, 'active run tracking unavailable', () =>
    beginDesktopRun(desktopActiveRunPath(userDataDir), { startedAt: new Date().toISOString(), pid, version }),
  )
  // Any marker found at the start counts, even an unreadable one, because an orderly exit would
  // have removed it.
  if (run?.previousRun) log(`previous desktop run did not shut down cleanly (${describe(run.previousRun)})`)
  // Without a tracked run this does nothing. A failure to clear is logged and not thrown, so it
  // cannot disturb the exit.
  return () => orLogFailure(logger, 'failed to clear active run marker', () => run?.markClean())
}

function describe(run: DesktopRunRecord | UnreadableDesktopRun): string {
  // The key itself tells the two shapes apart; a damaged marker has no start time, pid or version
  // to show.
  if ('unreadable' in run) return 'active run marker unreadable'
  return `startedAt: ${run.startedAt}, pid: ${run.pid}, version: ${run.version}`
}
