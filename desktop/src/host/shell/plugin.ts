// The `desktop-shell` row: it turns the framework's Host into the desktop's, and asks for the window.
import type { Context } from '@tarnel-ai/korvel'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { desktopError } from '../../contracts/errors.ts'
import { desktopWebServerHost } from '../../contracts/network-access.ts'
import { installThinkingLanguagePrompt } from '../../extensions/thinking-language.ts'
import { applySharedVendorBundles } from '../routes/shared-vendor.ts'
import { mountProviderSyncRoute, mountUserSessionRoute } from './account-routes.ts'
import { forwardAppearance } from './appearance.ts'
import { desktopBootRecoveryInjections } from './boot-page.ts'
import { type Config, DesktopSettingsSchema, validateDesktopSettings } from './config.ts'
import { followDesktopSettings } from './live-settings.ts'
import {
  mountCaRoute,
  mountNativePathRoutes,
  mountRendererBootRoute,
  mountSettingsRoutes,
} from './mount-routes.ts'
import { desktopShellSpec } from './spec.ts'

export const name = 'desktop-shell'
/**
 * The launcher's desktopRuntime is left out on purpose of this list: apply looks it up itself, and
 * can then print the reminder when it is absent.
 */
export const inject = ['webServer', 'webRuntime', 'appExit', 'settings', 'connection']

/**
 * The backslash swallows the first line break, so the output does not begin with an empty line.
 */
const LAUNCHER_REMINDER = `\
tovu-plugin-desktop: this profile is composed with the Tovu Desktop shell, which requires the desktop launcher (desktopRuntime).
Start it with \`tovu-desktop\`, or select this profile inside the packaged Tovu Desktop application.
The desktop terminal, profile, and update rows stay inactive in an ordinary Tovu boot.
`

/**
 * Order matters here. The runtime is looked up first, then the surroundings are checked, and only
 * then are services used and routes mounted. The settings must be registered before they can be
 * followed, since registering returns the scope that is watched.
 */
export function apply(ctx: Context, config: Config): void {
  const runtime = ctx.get('desktopRuntime')
  if (!runtime) {
    // An ordinary boot is no error: the reminder is printed and the row does nothing more, so the
    // rest of the profile can still start.
    process.stderr.write(LAUNCHER_REMINDER)
    return
  }
  checkSurroundings(ctx, config)
  // Comes after the check above, which makes sure that the service exists.
  ctx.desktopLanHttps.attach(ctx.webServer.port)
  const settings = ctx.settings.register(DESKTOP_SETTINGS_NAMESPACE, DesktopSettingsSchema, {
    applies: 'restart',
    // Closes over the running platform, because the same settings can be valid on macOS and
    // refused on Linux.
    validate: (candidate) => validateDesktopSettings(candidate, runtime.platform),
  })

  mountCaRoute(ctx)
  // The rows are built and added each time the event is raised, to the table that comes with it.
  ctx.on('webserver/index-inject', (table) => table.push(...desktopBootRecoveryInjections()))
  applySharedVendorBundles(ctx)
  mountSettingsRoutes(ctx)
  mountRendererBootRoute(ctx, runtime)
  mountNativePathRoutes(ctx, runtime)
  mountUserSessionRoute(ctx)
  // The function returned by followDesktopSettings is the effect's cleanup: it stops the watching,
  // cancels a pending restart and stops LAN HTTPS.
  ctx.effect(
    () => followDesktopSettings(ctx, settings, config),
    'tovu-plugin-desktop: live browser access and restart-applied native settings',
  )
  forwardAppearance(ctx, runtime)
  mountProviderSyncRoute(ctx, config.providerApiBaseUrl)
  installThinkingLanguagePrompt(ctx)

  // Only scheduled: the window is mounted once the whole generation has booted.
  ctx.effect(
    () => runtime.schedule(desktopShellSpec(ctx, config)),
    'tovu-plugin-desktop: native shell generation',
  )
}

/**
 * Throws before anything is mounted if a service is absent, or if the web server was bound for
 * another exposure than the configured one. The second check keeps the configuration from claiming
 * loopback while the server listens more widely, or the reverse.
 */
function checkSurroundings(ctx: Context, config: Config): void {
  for (const service of ['appExit', 'desktopBrowserAccess', 'desktopLanHttps']) {
    if (!ctx.get(service)) throw desktopError(`the launcher did not provide ctx.${service}`)
  }
  if (ctx.webServer.host !== desktopWebServerHost(config.networkExposure))
    throw desktopError('desktop shell WebServer host does not match networkExposure')
}
