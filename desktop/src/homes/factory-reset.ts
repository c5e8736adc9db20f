// A reset destroys nothing: the home goes to the trash whole. Any doubt about the target stops it first.
import { lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { examine, PRIVATE_DIRECTORY_MODE } from '../base/state-file.ts'
import { desktopError, errorMessage } from '../contracts/errors.ts'
import { DESKTOP_PROFILE_NAME, isDesktopProfileName } from '../profiles/catalog/profile-name.ts'
import { clearDesktopProfileCheckpoint } from '../profiles/checkpoints/store.ts'
import { clearDesktopProfilePluginState, desktopPluginStatePath } from '../profiles/plugins/disabled-state.ts'
import { selectDesktopMarketProvider } from '../profiles/state/market.ts'
import { clearDesktopProfilePreferences } from '../profiles/state/preferences.ts'
import { clearDesktopSetupWizardState } from '../profiles/state/setup-marker.ts'
import { boundedPath, containsPath, isFilesystemRoot } from './paths.ts'

export interface DesktopFactoryResetOptions {
  readonly homeDir: string
  readonly userDataDir: string
  /** Folders that the home must neither be nor contain. */
  readonly protectedPaths: readonly string[]
  trashItem(path: string): Promise<void>
  clearProfileUsageHistory?(profileDir: string): void
}

/** The home is in the trash, but not all that the launcher knows of its profiles is forgotten. */
export class UnfinishedResetError extends Error {
  override readonly name = 'UnfinishedResetError'
}

export function assertDesktopFactoryResetTarget(
  homeDir: string,
  protectedPaths: readonly string[],
  platform?: string,
): string {
  const target = boundedPath(homeDir, 'factory-reset data directory', desktopError)
  if (isFilesystemRoot(target)) throw desktopError('refusing to reset a filesystem root')
  if (!lstatSync(target).isDirectory())
    throw desktopError('factory-reset data directory must be a real directory')
  if (
    protectedPaths.some((path) =>
      containsPath(target, boundedPath(path, 'protected path', desktopError), platform),
    )
  ) {
    throw desktopError('refusing to reset a directory that contains protected Desktop or user files')
  }
  if (!examine(join(target, 'profiles'))?.isDirectory())
    throw desktopError('factory-reset target is not an initialized Tovu Home')
  return target
}

export async function resetDesktopDataDirectory(options: DesktopFactoryResetOptions): Promise<string> {
  const userDataDir = boundedPath(options.userDataDir, 'factory-reset user-data directory', desktopError)
  const target = assertDesktopFactoryResetTarget(options.homeDir, [...options.protectedPaths, userDataDir])
  const names = new Set([DESKTOP_PROFILE_NAME, ...readdirSync(join(target, 'profiles'))])

  await options.trashItem(target)
  try {
    await beginAfresh(options, target, names)
  } catch (cause) {
    throw new UnfinishedResetError(errorMessage(cause), { cause })
  }
  return target
}

async function beginAfresh(
  { userDataDir, clearProfileUsageHistory }: DesktopFactoryResetOptions,
  target: string,
  names: ReadonlySet<string>,
): Promise<void> {
  // First: the locator still names this folder, and no start succeeds while it is missing.
  mkdirSync(target, { mode: PRIVATE_DIRECTORY_MODE })
  if (!lstatSync(target).isDirectory())
    throw desktopError('factory-reset data directory could not be recreated safely')

  // The launcher knows a profile by its path, so a new one of the same name would inherit all of this.
  for (const name of names) {
    const profileDir = join(target, 'profiles', name)
    await clearDesktopProfilePreferences(userDataDir, profileDir)
    await clearDesktopSetupWizardState(userDataDir, profileDir)
    clearDesktopProfileCheckpoint(userDataDir, profileDir)
    if (!isDesktopProfileName(name)) continue
    clearProfileUsageHistory?.(profileDir)
    await clearDesktopProfilePluginState(desktopPluginStatePath(userDataDir), name)
  }
  await selectDesktopMarketProvider(userDataDir, 'disabled')
}
