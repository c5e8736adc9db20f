// One-way repairs of values that earlier releases wrote. Each answers whether it changed the document.
import { DESKTOP_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { desktopFixedShellMode } from '../../contracts/presentation.ts'
import { withEffectiveBrowserAccess } from './browser-access.ts'
import { loadSettingsDocument } from './document.ts'
import { type DesktopSetupWizardSettings, section, storedLeaves } from './leaves.ts'

type Repair = Partial<DesktopSetupWizardSettings> | undefined

export function migrateDesktopBrowserAccessSettings(
  documentPath: string,
  platform: string = process.platform,
): Promise<boolean> {
  return migrate(documentPath, platform, repairBrowserAccess)
}

/** Reading already takes `acrylic` for `off`, so a document that cannot be rewritten stays usable. */
export function migrateDesktopWindowMaterialSettings(
  documentPath: string,
  platform: string = process.platform,
): Promise<boolean> {
  return migrate(documentPath, platform, (_, raw) =>
    raw.windowsMaterial === 'acrylic' ? { windowsMaterial: 'off' } : undefined,
  )
}

export function migrateDesktopShellModeSettings(
  documentPath: string,
  platform: string = process.platform,
): Promise<boolean> {
  const mode = desktopFixedShellMode(platform)
  // Browser access follows in the same write: the Host refuses it in a mode that has none.
  return migrate(documentPath, platform, (stored) =>
    stored.mode === mode ? undefined : { mode, ...repairBrowserAccess({ ...stored, mode }) },
  )
}

function repairBrowserAccess(stored: DesktopSetupWizardSettings): Repair {
  const { openBrowser, networkExposure } = withEffectiveBrowserAccess(stored)
  const agrees = openBrowser === stored.openBrowser && networkExposure === stored.networkExposure
  return agrees ? undefined : { openBrowser, networkExposure }
}

async function migrate(
  documentPath: string,
  platform: string,
  decide: (stored: DesktopSetupWizardSettings, raw: Readonly<Record<string, unknown>>) => Repair,
): Promise<boolean> {
  const { root, save } = loadSettingsDocument(documentPath)
  const repair = decide(storedLeaves(root, platform), section(root, DESKTOP_SETTINGS_NAMESPACE))
  if (repair) await save({ [DESKTOP_SETTINGS_NAMESPACE]: repair })
  return repair !== undefined
}
