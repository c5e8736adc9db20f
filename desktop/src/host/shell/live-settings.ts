import type { Context } from '@tarnel-ai/korvel'
import type { SettingsScope } from '@tarnel-ai/tovu-settings'
import { logFailure } from '../../base/error-log.ts'
import type { DesktopSettings } from '../../contracts/desktop-settings.ts'
import { type DesktopNetworkExposure, desktopBrowserAccessEnabled } from '../../contracts/network-access.ts'
import { nextTurnTask } from '../next-turn-task.ts'
import type {} from '../services.ts'
import { storedDesktopSettings } from '../stored-settings.ts'
import { type Config, needsRestart, type StartupSettings } from './config.ts'

/** Applies browser and LAN access as the settings change, and asks for a restart for what cannot be applied. */
export function followDesktopSettings(
  ctx: Context,
  settings: SettingsScope<DesktopSettings>,
  config: Config,
) {
  const { desktopRuntime: runtime, desktopBrowserAccess: browserAccess, desktopLanHttps: lanHttps } = ctx
  const logTransitionFailure = logFailure(ctx.logger, 'LAN HTTPS edge transition failed')

  function applyAccess(browsers: boolean, exposure: DesktopNetworkExposure): void {
    browserAccess.setOrdinaryBrowserEnabled(browsers)
    lanHttps.setEnabled(browsers && exposure === 'lan').then(({ state, errorCode }) => {
      if (state === 'failed')
        ctx.logger.error(`tovu-plugin-desktop: LAN HTTPS edge failed to start (${errorCode ?? 'unknown'})`)
    }, logTransitionFailure)
  }

  const restart = nextTurnTask(() => {
    runtime.requestRestart().catch((cause: unknown) => {
      ctx.logger.error('tovu-plugin-desktop: failed to restart after startup setting change')
      ctx.logger.error(cause)
    })
  })

  function follow(next: StartupSettings): void {
    // By the stored mode, not the running one: leaving compatibility mode shuts browsers out at once.
    applyAccess(
      desktopBrowserAccessEnabled(next.mode, next.openBrowser, next.networkExposure),
      next.networkExposure,
    )
    if (needsRestart(next, config)) restart.schedule()
    else restart.cancel()
  }

  // The document may have been saved since the generation was composed.
  const composed = { ...config, openBrowser: browserAccess.ordinaryBrowserEnabled }
  follow(storedDesktopSettings(ctx.settings, runtime.platform) ?? composed)
  const stopWatching = settings.watch(follow)

  return () => {
    stopWatching()
    restart.cancel()
    lanHttps.stop().catch(logTransitionFailure)
  }
}
