/*
 * Computes the per-user data folder from values passed in, so any platform's path can be worked
 * out on another.
 */
import { homedir } from 'node:os'
import { posix, win32 } from 'node:path'
import { DESKTOP_DATA_DIRECTORY_NAME } from '../../base/identity.ts'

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
  // An empty XDG_CONFIG_HOME counts as unset, hence || here: home /home/x then gives
  // /home/x/.config.
  const parent =
    platform === 'darwin'
      ? posix.join(home, 'Library', 'Application Support')
      : environment.XDG_CONFIG_HOME || posix.join(home, '.config')
  return posix.join(parent, DESKTOP_DATA_DIRECTORY_NAME)
}
