// Brings the settings document and the profile's preferences into agreement, composing again after every
// write that can change the composition.
import { logFailure } from '../../../base/error-log.ts'
import type { PreparedDesktopProfile } from '../../../profiles/composition/prepared-profile.ts'
import {
  readDesktopSetupWizardSettings,
  updateDesktopSetupWizardSettings,
} from '../../../profiles/settings/leaves.ts'
import {
  migrateDesktopBrowserAccessSettings,
  migrateDesktopShellModeSettings,
  migrateDesktopWindowMaterialSettings,
} from '../../../profiles/settings/migrations.ts'
import { mirrorDesktopProfilePreferences } from '../../../profiles/settings/mirror.ts'
import {
  type DesktopProfilePreferences,
  desktopProfilePreferencesFromSettings,
  writeDesktopProfilePreferences,
} from '../../../profiles/state/preferences.ts'
import {
  completeOrSkipDesktopSetupWizard,
  desktopSetupWizardStateConstants,
  readDesktopSetupWizardState,
} from '../../../profiles/state/setup-marker.ts'
import { hasDesktopProfileUsageHistory } from '../../../profiles/state/usage.ts'
import { DESKTOP_SAFE_MODE_DEFAULTS } from '../../../recovery/safe-mode.ts'
import type { Start } from '../begin.ts'
import type { Profile } from './profile.ts'

/**
 * Each call composes afresh, so a result from before a write does not show that write. It can
 * throw, as the first composition can.
 */
export type Compose = () => PreparedDesktopProfile

/**
 * The two belong together: `prepared` should reflect the settings document as it stands after the
 * last write that mattered.
 */
interface Settled {
  readonly prepared: PreparedDesktopProfile
  readonly preferences: DesktopProfilePreferences
}

export async function settleSettings(
  start: Start,
  profile: Profile,
  stored: DesktopProfilePreferences | undefined,
  first: PreparedDesktopProfile,
  compose: Compose,
): Promise<Settled> {
  // Safe Mode returns before the shell mode migration and the setup marker, so neither touches its
  // profile.
  if (start.safeMode) return applySafeModeDefaults(start, profile, first, compose)

  // Without stored preferences the document is the source, otherwise the preferences are. Both
  // branches may write to the document, so they have to finish before the migration below.
  const settled = stored
    ? await followPreferences(start, stored, first, compose)
    : await importPreferences(start, profile, first, compose)
  const modeChanged = await migrateDesktopShellModeSettings(
    first.settingsDocument,
    start.runtime.platform,
  ).catch(logFailure(start.logger, 'failed to persist fixed shell mode migration'))
  // A second composition is needed only if the migration changed the document. If it failed, the
  // failure is logged and the branch's own composition is kept.
  const prepared = modeChanged ? compose() : settled.prepared
  await stampSetupMarker(start, profile)
  // `prepared` comes after the spread, so it replaces the branch's composition while the
  // preferences stay.
  return { ...settled, prepared }
}

async function applySafeModeDefaults(
  start: Start,
  profile: Profile,
  first: PreparedDesktopProfile,
  compose: Compose,
): Promise<Settled> {
  const { settings, market, frEnabled } = DESKTOP_SAFE_MODE_DEFAULTS
  // The same defaults go into the document here and into the stored preferences below. Written to
  // one alone, the two would disagree. A failure of either write ends the start, since nothing
  // catches it here.
  await updateDesktopSetupWizardSettings(first.settingsDocument, settings)
  const defaults = desktopProfilePreferencesFromSettings(settings, settings.notifications, market, frEnabled)
  const preferences = await writeDesktopProfilePreferences(
    start.profileStateDir,
    profile.profileDir,
    defaults,
  )
  // Composed last, because `first` was made before the defaults were written.
  return { preferences, prepared: compose() }
}

/** A profile's first start takes its preferences from the document; from then on they are the source. */
async function importPreferences(
  start: Start,
  profile: Profile,
  first: PreparedDesktopProfile,
  compose: Compose,
): Promise<Settled> {
  const document = first.settingsDocument
  // Unlike the material migration, this one is not caught, so its failure stops the import.
  const accessChanged = await migrateDesktopBrowserAccessSettings(document)
  const materialChanged = await migrateMaterial(start, document)
  // Both migrations have already run by now, so a change made by the first does not skip the
  // second. With false from one and undefined from a failed other, `first` is still valid and is
  // reused.
  const prepared = accessChanged || materialChanged ? compose() : first
  // Read after the migrations, from the document itself, whereas the other values come from the
  // composed profile.
  const { notifications } = readDesktopSetupWizardSettings(document)
  const imported = desktopProfilePreferencesFromSettings(prepared, notifications, 'disabled')
  return {
    prepared,
    preferences: await writeDesktopProfilePreferences(start.profileStateDir, profile.profileDir, imported),
  }
}

async function followPreferences(
  start: Start,
  preferences: DesktopProfilePreferences,
  first: PreparedDesktopProfile,
  compose: Compose,
): Promise<Settled> {
  // Mirrored before the migration, so that a removed material still held in the preferences is
  // migrated once it reaches the document. In the other order it would be written back afterwards.
  await mirrorDesktopProfilePreferences(first.settingsDocument, preferences)
  await migrateMaterial(start, first.settingsDocument)
  // Composes without asking what changed, as the results of both steps above are not looked at.
  return { preferences, prepared: compose() }
}

/**
 * A failure is logged and comes out as undefined, which `importPreferences` treats like no change.
 */
function migrateMaterial({ logger }: Start, document: string): Promise<boolean | undefined> {
  return migrateDesktopWindowMaterialSettings(document).catch(
    logFailure(logger, 'failed to persist removed Acrylic material migration'),
  )
}

/** There is no setup page; the marker only records that the profile has been used. */
async function stampSetupMarker(
  start: Start,
  { releaseLocations, profileDir, profileName }: Profile,
): Promise<void> {
  // An existing marker is left as it is, so it keeps the versions of the start that wrote it.
  if (readDesktopSetupWizardState(start.profileStateDir, profileDir)) return
  // A profile with usage history but no marker gets none either. Only one with neither is stamped,
  // as 'completed'.
  if (hasDesktopProfileUsageHistory(releaseLocations, profileDir, profileName)) return
  await completeOrSkipDesktopSetupWizard(start.profileStateDir, profileDir, 'completed', {
    desktopVersion: start.appVersion,
    tovuVersion: start.tovuVersion,
    setupRevision: desktopSetupWizardStateConstants.setupRevision,
  })
}
