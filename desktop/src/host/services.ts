// The services that the launcher adds to a Host, beyond those that any plugin builds on.
import type {} from '../plugin-kit/services.ts'
import type { DesktopActions } from './boot/actions-service.ts'
import type { DesktopLanHttpsRuntime } from './lan/runtime.ts'
import type { DesktopSettingsController } from './settings/controller.ts'
import type { DesktopBrowserAccess } from './web/browser-access.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopBrowserAccess: DesktopBrowserAccess
    desktopLanHttps: DesktopLanHttpsRuntime
    desktopActions: DesktopActions
    desktopSettingsController: DesktopSettingsController
    desktopUserSwitch: { readonly available: boolean }
  }
  interface Events {
    'desktop/stopping'(): void
  }
}
