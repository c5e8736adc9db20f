import type { Context } from '@tarnel-ai/korvel'
import { attempt } from '../contracts/attempt.ts'
import { DESKTOP_SETTINGS_NAMESPACE } from '../contracts/desktop-settings.ts'
import type { DesktopPlatform } from '../contracts/presentation.ts'
import {
  type DesktopStartupSettings,
  desktopStartupSettingsFromSettings,
} from '../profiles/composition/startup-settings.ts'

/**
 * The stored settings, read as the composition reads them: they differ from the composed ones only if they were
 * saved since. The service's own value would not do, since it is the defaults after one misspelt log level.
 */
export function storedDesktopSettings(
  settings: Context['settings'],
  platform: DesktopPlatform,
): DesktopStartupSettings | undefined {
  const section = settings.describe().find(({ ns }) => ns === DESKTOP_SETTINGS_NAMESPACE)
  return (
    section &&
    attempt(() =>
      desktopStartupSettingsFromSettings({ [DESKTOP_SETTINGS_NAMESPACE]: section.user }, platform),
    )
  )
}
