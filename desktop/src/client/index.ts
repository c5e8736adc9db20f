// The desktop's plugin in the Web client's page, and what it offers to the page's other plugins.
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { startRendererBootReporter } from './boot-report.ts'
import { applyDesktopBrandPresentation } from './brand/marks.tsx'
import { provideDesktopChatLaunch } from './chat-launch.ts'
import { installDesktopDirectoryPickerBridge } from './directory-picker.ts'
import { parseDesktopClientEnvironment } from './environment.ts'
import { installDesktopTopDragBar } from './frame/drag-bar.ts'
import { applyAdvancedShell, applyExtendedShell } from './frame/shells.ts'
import { applyGeneratedImageToolView } from './image-tool/view.ts'
import { mountDesktopRail, provideDesktopRail } from './rail/mount.tsx'
import { applyDesktopSettings } from './settings/register.tsx'
import { provideDesktopUser, registerDesktopUserRailEntry } from './user/identity.ts'
import { desktopWindowService, provideDesktopWindow } from './window-service.ts'

export type { DesktopNotificationSettings } from '../contracts/notification-settings.ts'
export { RENDERER_BOOT_REPORT_PATH } from '../contracts/routes.ts'
export type { RendererBootReport } from '../contracts/runtime.ts'
export type { DesktopLanState, DesktopRestartAcceptance } from '../contracts/settings-view.ts'
export * from './boot-report.ts'
export {
  type DesktopChatLaunchRequest,
  type DesktopChatLaunchResult,
  type DesktopChatLaunchService,
  provideDesktopChatLaunch,
} from './chat-launch.ts'
export {
  type DesktopClientEnvironment,
  type DesktopClientMaterial,
  type DesktopClientMode,
  type DesktopClientPlatform,
  parseDesktopClientEnvironment,
} from './environment.ts'
export { applyAdvancedShell, applyExtendedShell, applyFramedShell } from './frame/shells.ts'
export {
  DESKTOP_USER_RAIL_ENTRY_ID,
  type DesktopRailEntry,
  type DesktopRailIcon,
  type DesktopRailService,
} from './rail/store.ts'
export * from './settings/answers.ts'
export * from './settings/api.ts'
export * from './settings/page/section.tsx'
export {
  applyDesktopSettings,
  type DesktopSettingsClientControl,
  DesktopTerminalSettingsAction,
  type DesktopTerminalSettingsActionInjected,
  type DesktopTerminalSettingsActionProps,
} from './settings/register.tsx'
export {
  type DesktopUser,
  type DesktopUserProvider,
  type DesktopUserService,
  type DesktopUserState,
  USER_SERVICE,
} from './user/identity.ts'
export * from './window-service.ts'

/**
 * The page services that this plugin names as its needs. The list has no 'layout', because
 * installDesktopLayout provides that service itself and throws when one is already there.
 */
export const inject = [
  'slots',
  'locale',
  'connection',
  'remote',
  'remote.agentPresets',
  'settingsScope',
  'sessions',
  'theme',
  'uiRenderer',
]

/**
 * Reads the environment from the page's query string and installs in two stages. Without an
 * environment nothing is installed at all. The first stage runs in all modes, from the drag strip
 * to the chat launch service; brand, image tool view and shell follow only outside compatibility
 * mode. For example, a win32 page in compatibility mode gets the directory picker bridge but keeps
 * the framework's own shell.
 */
export function apply(ctx: ClientContext): void {
  const environment = parseDesktopClientEnvironment(location.search)
  // An ordinary browser gets the Web client as the framework ships it.
  if (!environment) return
  // Each factory does its work and returns the function that undoes it. Going through ctx.effect
  // hands that undo to the context, so a new installation needs no cleanup code here, only a
  // disposer to return and a label that tells it apart.
  const install = (label: string, factory: () => () => void) =>
    ctx.effect(factory, `tovu-plugin-desktop: ${label}`)

  install('top window-drag strip', installDesktopTopDragBar)
  install('native window geometry service', () =>
    provideDesktopWindow(ctx, desktopWindowService(environment)),
  )
  // The result is kept because both shells take it as their last argument, so this call has to
  // come before the choice of shell at the end.
  const settings = applyDesktopSettings(ctx, environment)
  install('renderer boot health report', () => startRendererBootReporter(ctx.loader))
  // The other platforms go without this bridge; the steps around it don't depend on it.
  if (environment.platform === 'win32')
    install('native directory picker bridge', () => installDesktopDirectoryPickerBridge())
  install('navigation rail service', () => provideDesktopRail(ctx))
  install('navigation rail chrome', () => mountDesktopRail(environment))
  install('user identity service', () => provideDesktopUser(ctx))
  install('user panel rail entry', () => registerDesktopUserRailEntry(ctx))
  install('chat launch service', () => provideDesktopChatLaunch(ctx))
  // What stands below this line changes how the Web client itself looks, so a step that
  // compatibility mode also needs belongs above it.
  if (environment.mode === 'compatibility') return

  applyDesktopBrandPresentation(ctx)
  applyGeneratedImageToolView(ctx)
  // Exactly one shell is applied. The else branch takes whichever mode is neither 'compatibility'
  // nor 'advanced'.
  if (environment.mode === 'advanced') applyAdvancedShell(ctx, environment, settings)
  else applyExtendedShell(ctx, environment, settings)
}
