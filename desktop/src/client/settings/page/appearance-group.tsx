/*
 * Shows the choice of window material and stores it in the setting of the current platform. The
 * offered materials come from the platform and from Mica support, and the stored value from the
 * settings scope. A change goes through `page.run`, which locks the page meanwhile, and announces
 * a restart once it is written. On Linux the group has no select.
 */
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import type { DesktopSettings } from '../../../contracts/desktop-settings.ts'
import { desktopError } from '../../../contracts/errors.ts'
import { isOneOf } from '../../../contracts/records.ts'
import { DEFAULT_MACOS_WINDOW_MATERIAL, MACOS_WINDOW_MATERIALS } from '../../../contracts/window-materials.ts'
import { availableMaterials, type DesktopClientPlatform } from '../../environment.ts'
import { Group, Notice, useScope } from './controls.tsx'
import type { GroupProps } from './state.ts'

const MATERIAL_TEXTS = {
  off: 'windowMaterialOff',
  transparent: 'windowMaterialTransparent',
  mica: 'windowMaterialMica',
} as const

interface AppearanceGroupProps extends GroupProps {
  readonly scope: SettingsScope<DesktopSettings>
  readonly platform: DesktopClientPlatform
  readonly micaSupported: boolean
}

export function AppearanceGroup({ page, t, scope, platform, micaSupported }: AppearanceGroupProps) {
  const { value, writable, unavailable } = useScope(scope)
  const offered = availableMaterials(platform, micaSupported)
  // On macOS a missing value counts as the default material. On Windows it stays undefined, which
  // the select shows as `off`.
  const stored =
    platform === 'darwin' ? (value?.macosMaterial ?? DEFAULT_MACOS_WINDOW_MATERIAL) : value?.windowsMaterial

  // The select yields a plain string, so it is checked against the platform before it is stored:
  // on Windows `mica` without Mica support throws and nothing is written.
  function write(material: string): Promise<void> {
    if (platform === 'darwin') {
      if (isOneOf(MACOS_WINDOW_MATERIALS, material)) return scope.set('macosMaterial', material)
      throw desktopError(`invalid macOS material ${JSON.stringify(material)}`)
    }
    if (material === 'off' || (material === 'mica' && micaSupported))
      return scope.set('windowsMaterial', material)
    throw desktopError(`unavailable Windows material ${JSON.stringify(material)}`)
  }
  // A failed write skips the announcement, and `run` raises the page's failure notice instead.
  const change = (material: string) =>
    page.run('material', async () => write(material).then(page.announceRestart))

  // A stored material that is not among the offered ones is displayed as `off`, but the setting
  // stays as it is until the user picks something.
  return (
    <Group name="presentation" title={t('presentationTitle')} intro={t('presentationIntro')}>
      {unavailable && <Notice>{t('readOnly')}</Notice>}
      {platform !== 'linux' && (
        <label className="tovuDesktopSettingsRow">
          <span className="tovuDesktopSettingsText">
            <span>{t('windowMaterial')}</span>
            <small>{t('windowMaterialBody')}</small>
          </span>
          <select
            value={isOneOf(offered, stored) ? stored : 'off'}
            disabled={!writable || page.locked}
            onChange={(event) => change(event.target.value)}
          >
            {offered.map((material) => (
              <option key={material} value={material}>
                {t(MATERIAL_TEXTS[material])}
              </option>
            ))}
          </select>
        </label>
      )}
    </Group>
  )
}
