// The services that the launcher adds to a Host, and the framework's that the desktop builds on.
import type {} from '@tarnel-ai/tovu-client-connection'
import type {} from '@tarnel-ai/tovu-command-line'
import type {} from '@tarnel-ai/tovu-host-webserver'
import type {} from '@tarnel-ai/tovu-settings'
import type {} from '@tarnel-ai/tovu-system-prompt'
import type { DesktopSettings } from '../contracts/desktop-settings.ts'
import type { DesktopNotificationSettings } from '../contracts/notification-settings.ts'
import type { DesktopRuntime } from '../contracts/runtime.ts'
import type { DesktopActions } from './boot/actions-service.ts'
import type { DesktopLanHttpsRuntime } from './lan/runtime.ts'
import type { DesktopSettingsController } from './settings/controller.ts'
import type { DesktopBrowserAccess } from './web/browser-access.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopRuntime: DesktopRuntime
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

declare module '@tarnel-ai/tovu-settings' {
  interface SettingsNamespaces {
    'tovu-desktop': DesktopSettings
    'tovu-desktop-notifications': DesktopNotificationSettings
  }
}
