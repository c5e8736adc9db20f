/*
 * Connects the settings controller to the runtime, the preference queue and the services on the
 * context. Values are read when the controller asks, except the effective state of `fr`, which is
 * fixed at the boot. An ordinary restart goes through a cancellable task, while a recovery restart
 * is requested at once.
 */
import type { Context } from '@tarnel-ai/korvel'
import { logFailure } from '../../base/error-log.ts'
import type { DesktopMarketProvider, DesktopMarketSnapshot } from '../../contracts/market.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import type { DesktopProfilePreferenceQueue } from '../../profiles/state/preference-queue.ts'
import { nextTurnTask } from '../next-turn-task.ts'
import type { DesktopSettingsControllerBootstrap } from '../settings/controller.ts'
import { desktopWebView } from '../settings/web-view.ts'

function desktopProfileMarketSnapshot(market: DesktopMarketProvider): DesktopMarketSnapshot {
  return Object.freeze({ requested: market, effective: market, legacyDefaulted: false })
}

/** What stands behind the settings controller. */
export function settingsOperations(
  ctx: Context,
  runtime: DesktopRuntime,
  preferences: DesktopProfilePreferenceQueue,
  frEffective: boolean,
): DesktopSettingsControllerBootstrap {
  const restart = nextTurnTask(() => {
    // Nobody awaits this promise, so a failed restart has to be caught and logged here.
    runtime.requestRestart().catch(logFailure(ctx.logger, 'failed to restart after Desktop setting change'))
  })
  // Drops a restart that is still pending when the context is disposed.
  ctx.effect(() => restart.cancel, 'tovu-plugin-desktop: pending Desktop settings restart')

  return {
    profiles: ctx.desktopProfiles,
    // Both market calls answer the same fixed snapshot, with 'disabled' as requested and
    // effective.
    readMarket: () => desktopProfileMarketSnapshot('disabled'),
    selectMarket: async () => desktopProfileMarketSnapshot('disabled'),
    // A missing preference counts as false. With true stored in a generation that booted with
    // false, this gives requested true and effective false.
    readFr: () => ({ requested: preferences.current.frEnabled === true, effective: frEffective }),
    selectFr: (enabled) => preferences.selectFr(enabled),
    readWeb: () =>
      desktopWebView(ctx.webServer.port, ctx.desktopLanHttps.snapshot(), (url) =>
        ctx.connection.authenticatedUrl(url),
      ),
    scheduleRestart: restart.schedule,
    scheduleRecoveryRestart() {
      runtime.requestRecoveryRestart().catch(logFailure(ctx.logger, 'failed to restart in recovery mode'))
    },
    openTerminal: () => runtime.openTerminal(),
    reloadRenderer: () => runtime.reloadRenderer(),
    toggleDeveloperTools: () => runtime.toggleDeveloperTools(),
    runMenuAction: (action) => runtime.runMenuAction(action),
    exportDiagnostics: () => runtime.exportDiagnostics(),
  }
}
