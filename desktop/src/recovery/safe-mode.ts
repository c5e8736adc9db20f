// The disposable home and launcher state of one Safe Mode start. It is built in place and its marker comes
// last, so an environment without a valid marker is incomplete or not ours.
import { join, resolve } from 'node:path'
import { assertAbsolutePath } from '../base/absolute-path.ts'
import { removeTree } from '../base/remove-tree.ts'
import { createFile, ensurePrivateDirectory, examine, readStateFile } from '../base/state-file.ts'
import { attempt } from '../contracts/attempt.ts'
import { desktopError, desktopTypeError } from '../contracts/errors.ts'
import type { DesktopMarketProvider } from '../contracts/market.ts'
import { notificationSettingsFrom } from '../contracts/notification-settings.ts'
import { isRecord } from '../contracts/records.ts'
import type { DesktopSetupWizardSettings } from '../profiles/settings/leaves.ts'

const MARKER_NAME = 'environment.json'
/**
 * Bounds what is read from a file that may have been replaced by something large.
 */
const MAX_MARKER_BYTES = 4096

export const DESKTOP_SAFE_MODE_PROFILE_NAME = 'desktop-safe-mode'

/**
 * One shared object, so it is frozen. `Object.freeze` is shallow, which is why `settings` is
 * frozen separately.
 */
export const DESKTOP_SAFE_MODE_DEFAULTS: {
  readonly frEnabled: boolean
  readonly market: DesktopMarketProvider
  readonly settings: DesktopSetupWizardSettings
} = Object.freeze({
  frEnabled: false,
  market: 'disabled',
  settings: Object.freeze({
    mode: 'compatibility',
    macosMaterial: 'off',
    windowsMaterial: 'off',
    openBrowser: false,
    networkExposure: 'loopback',
    notifications: notificationSettingsFrom(() => false),
  }),
})

export interface DesktopSafeModePaths {
  readonly rootDir: string
  readonly homeDir: string
  /** Takes the profile selection, checkpoints and preferences. Logs stay in the normal folder. */
  readonly userDataDir: string
}

/**
 * Computes paths without touching the disk. On POSIX `/data` gives `/data/safe-mode`, with
 * `tovu-home` and `desktop-state` inside it. A relative path is refused, since it would depend on
 * the working directory.
 */
export function desktopSafeModePaths(userDataDir: string): DesktopSafeModePaths {
  assertAbsolutePath(userDataDir, 'Safe Mode userData', desktopTypeError)
  const rootDir = resolve(userDataDir, 'safe-mode')
  return Object.freeze({
    rootDir,
    homeDir: join(rootDir, 'tovu-home'),
    userDataDir: join(rootDir, 'desktop-state'),
  })
}

/** Adopts a complete environment untouched, and replaces any other. */
export function ensureDesktopSafeModeEnvironment(userDataDir: string): DesktopSafeModePaths {
  const paths = desktopSafeModePaths(userDataDir)
  // A marker that is not JSON makes `isComplete` throw; `attempt` turns that into a rebuild
  // instead of a failed start.
  return attempt(() => isComplete(paths)) ? paths : resetDesktopSafeModeEnvironment(userDataDir)
}

export function resetDesktopSafeModeEnvironment(
  userDataDir: string,
  now: () => Date = () => new Date(),
): DesktopSafeModePaths {
  const paths = desktopSafeModePaths(userDataDir)
  // Removed first, so that nothing from an earlier home survives into the new one.
  cleanupDesktopSafeModeEnvironment(userDataDir)
  try {
    for (const folder of folders(paths))
      ensurePrivateDirectory(folder, () => desktopError('Safe Mode folder must be a real directory'))
    // The clock is read once the folders exist, so an invalid date fails here with a `RangeError`
    // and the `catch` has folders to remove.
    const marker = { version: 1, createdAt: now().toISOString() }
    createFile(join(paths.rootDir, MARKER_NAME), `${JSON.stringify(marker, null, 2)}\n`)
    return paths
  } catch (cause) {
    // Takes the half-built environment away before passing the failure on, so a failed reset
    // leaves no folder behind.
    cleanupDesktopSafeModeEnvironment(userDataDir)
    throw cause
  }
}

/** Whether there was an environment to remove. */
export function cleanupDesktopSafeModeEnvironment(userDataDir: string): boolean {
  const { rootDir } = desktopSafeModePaths(userDataDir)
  // With nothing at the root the answer is false, so a second cleanup in a row is harmless and
  // tells that it had no work.
  if (!examine(rootDir)) return false
  removeTree(rootDir)
  return true
}

/**
 * The root comes first because the other two lie inside it and reset creates them in this order.
 */
function folders({ rootDir, homeDir, userDataDir }: DesktopSafeModePaths): string[] {
  return [rootDir, homeDir, userDataDir]
}

function isComplete(paths: DesktopSafeModePaths): boolean {
  // All three folders must exist before the marker is looked at; a missing one is enough for a
  // rebuild.
  if (!folders(paths).every((folder) => examine(folder)?.isDirectory())) return false
  const rules = { maxBytes: MAX_MARKER_BYTES, refuse: () => undefined }
  // A read without a result becomes JSON `null`, which is no record and so counts as incomplete.
  const marker: unknown = JSON.parse(readStateFile(join(paths.rootDir, MARKER_NAME), rules) ?? 'null')
  // The date needs only to be parseable, its age plays no part: `"x"` parses to NaN and is
  // refused, while the epoch is accepted.
  return (
    isRecord(marker) &&
    marker.version === 1 &&
    typeof marker.createdAt === 'string' &&
    !Number.isNaN(Date.parse(marker.createdAt))
  )
}
