/*
 * Gathers configuration, platform facts, branding and addresses into the one description from
 * which the native runtime makes its window. Most values are fixed when it is built, but language
 * and theme are handed over as functions.
 */
import type { Context } from '@tarnel-ai/korvel'
import { desktopBrandingSnapshot, displayDesktopBrandingName } from '../../account/branding.ts'
import { packagePath } from '../../base/package-paths.ts'
import { desktopLoopbackOrigin } from '../../contracts/network-access.ts'
import type { DesktopShellSpec } from '../../contracts/runtime.ts'
import { effectiveDesktopWindowMaterial } from '../../contracts/window-materials.ts'
import { readLocalePreference, readThemeSource } from './appearance.ts'
import type { Config } from './config.ts'
import { desktopRendererUrl } from './renderer-url.ts'

/** Describes the one window of this generation to the native runtime. */
export function desktopShellSpec(ctx: Context, config: Config): DesktopShellSpec {
  const { platform, windowsBuild, updates } = ctx.desktopRuntime
  const { mode, macosMaterial, windowsMaterial } = config
  const { port } = ctx.webServer
  // Chosen once and used twice, in the description and in the page's address, so that window and
  // page agree on the material.
  const material = effectiveDesktopWindowMaterial(
    mode,
    platform,
    macosMaterial,
    windowsMaterial,
    windowsBuild,
  )
  const productName = displayDesktopBrandingName(desktopBrandingSnapshot())

  // The configuration is spread first, so a later key of the same name would win. An unknown
  // Windows build leaves its key out altogether instead of setting it to undefined. The two
  // environment values are trimmed, and one that is unset or blank adds nothing to the address.
  return {
    ...config,
    material,
    ...(windowsBuild !== undefined && { windowsBuild }),
    url: desktopRendererUrl(
      port,
      mode,
      platform,
      updates.currentVersion,
      material,
      windowsBuild,
      process.env.DESKTOP_OFFICIAL_API_BASE_URL?.trim(),
      process.env.TOVU_DESKTOP_LOGIN_TOKEN?.trim(),
    ),
    authenticationUrl: ctx.connection.authenticatedUrl(desktopLoopbackOrigin(port)),
    rendererAccessHeader: ctx.desktopBrowserAccess.rendererHeader,
    productName,
    windowTitle: productName,
    iconPath: packagePath('build', platform === 'darwin' ? 'app-icon-mac.png' : 'app-icon.png'),
    trayIcons: {
      templatePath: packagePath('build', 'tray-iconTemplate.png'),
      bluePath: packagePath('build', 'tray-icon-blue.png'),
    },
    // Reads the settings when called, so the runtime gets the value of that moment.
    readLocalePreference: () => readLocalePreference(ctx),
    // Can throw when called, if the ui-theme namespace is not there.
    readThemeSource: () => readThemeSource(ctx),
    requestQuit: ctx.appExit,
  }
}
