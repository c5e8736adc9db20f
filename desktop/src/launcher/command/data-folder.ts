import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, posix, win32 } from 'node:path'
import { DESKTOP_DATA_DIRECTORY_NAME, LEGACY_DESKTOP_DATA_DIRECTORY_NAME } from '../../base/identity.ts'

/** The folder that Electron gives the application, found without Electron. */
export function defaultDesktopUserDataDirectory(
  platform: string = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
  home: string = homedir(),
): string {
  if (platform === 'win32') {
    if (!environment.APPDATA) throw new Error('APPDATA is unavailable; cannot locate application diagnostics')
    return win32.join(environment.APPDATA, DESKTOP_DATA_DIRECTORY_NAME)
  }
  const parent =
    platform === 'darwin'
      ? posix.join(home, 'Library', 'Application Support')
      : environment.XDG_CONFIG_HOME || posix.join(home, '.config')
  return posix.join(parent, DESKTOP_DATA_DIRECTORY_NAME)
}

/**
 * Until the application has moved the folder of its earlier name, the evidence is there. An export to the
 * current name would find nothing, and by creating that folder would block the move for good.
 */
export function userDataDirectoryInUse(): string {
  const current = defaultDesktopUserDataDirectory()
  const legacy = join(dirname(current), LEGACY_DESKTOP_DATA_DIRECTORY_NAME)
  return !existsSync(current) && existsSync(legacy) ? legacy : current
}
