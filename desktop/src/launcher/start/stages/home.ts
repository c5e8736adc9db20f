import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import {
  diagnoseWindowsVolumes,
  formatWindowsVolumeConcern,
  type WindowsVolumeConcern,
} from '../../../diagnostics/volumes/concerns.ts'
import { recoverOversizedSessionProjectionCache } from '../../../profiles/sessions/projection-cache.ts'
import { resolveDesktopDataDirectory } from '../../data/data-directory.ts'
import { enterDesktopUserHome } from '../../data/user-home.ts'
import type { ChosenDataDirectory } from '../../recovery-actions/data-actions.ts'
import type { Start } from '../begin.ts'
import type { Account } from './sign-in.ts'

export interface Home {
  readonly dir: string
  /** How the home was found. Safe Mode's is not the user's to change, so it has none. */
  readonly chosen: ChosenDataDirectory | undefined
  readonly cacheQuarantined: boolean
  readonly volumeConcerns: readonly WindowsVolumeConcern[]
}

export async function chooseHome(start: Start, account: Account): Promise<Home> {
  const { dir, chosen } = start.safeMode
    ? { dir: start.safeMode.homeDir, chosen: undefined }
    : await locateHome(start, account)
  process.env.TOVU_HOME = dir
  return {
    dir,
    chosen,
    cacheQuarantined: quarantineOversizedCache(start, dir),
    volumeConcerns: inspectVolumes(start, dir),
  }
}

async function locateHome(
  { userDataDir }: Start,
  { identity }: Account,
): Promise<Pick<Home, 'dir' | 'chosen'>> {
  const fallbackHome = resolveTovuHome()
  const fallbackSource = process.env.TOVU_HOME ? 'environment' : 'default'
  const location = identity
    ? await enterDesktopUserHome(userDataDir, fallbackHome, fallbackSource, identity)
    : resolveDesktopDataDirectory(userDataDir, fallbackHome, fallbackSource)
  return { dir: location.homeDir, chosen: { location, fallbackHome, fallbackSource } }
}

function quarantineOversizedCache({ logger }: Start, homeDir: string): boolean {
  const result = recoverOversizedSessionProjectionCache(homeDir)
  if (result.status !== 'quarantined') return false
  logger.error(
    `tovu-plugin-desktop: quarantined oversized session projection cache (${result.sizeBytes} bytes) at ${result.cachePath}; backup saved to ${result.backupPath}`,
  )
  return true
}

function inspectVolumes(
  { runtime, userDataDir, logger }: Start,
  homeDir: string,
): readonly WindowsVolumeConcern[] {
  const concerns = diagnoseWindowsVolumes(runtime.platform, [
    { label: 'application install', path: process.execPath },
    { label: 'desktop user data', path: userDataDir },
    { label: 'Tovu home', path: homeDir },
  ])
  for (const concern of concerns)
    logger.error(`tovu-plugin-desktop: Windows volume warning: ${formatWindowsVolumeConcern(concern)}`)
  return concerns
}
