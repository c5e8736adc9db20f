// The services that any plugin of ours builds on: the native side, and the framework's.
import type {} from '@tarnel-ai/tovu-client-connection'
import type {} from '@tarnel-ai/tovu-command-line'
import type {} from '@tarnel-ai/tovu-host-webserver'
import type {} from '@tarnel-ai/tovu-settings'
import type {} from '@tarnel-ai/tovu-system-prompt'
import type { DesktopSettings } from '../contracts/desktop-settings.ts'
import type { DesktopNotificationSettings } from '../contracts/notification-settings.ts'
import type { DesktopRuntime } from '../contracts/runtime.ts'

/**
 * Merges into the framework's own interface, so `desktopRuntime` is typed wherever this module is
 * imported, as private-route.ts does with its empty type import. Nothing is registered at run
 * time.
 */
declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopRuntime: DesktopRuntime
  }
}

/**
 * Ties each namespace key to the shape of its settings.
 */
declare module '@tarnel-ai/tovu-settings' {
  interface SettingsNamespaces {
    'tovu-desktop': DesktopSettings
    'tovu-desktop-notifications': DesktopNotificationSettings
  }
}
