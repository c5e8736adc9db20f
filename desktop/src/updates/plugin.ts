/*
 * Connects the update lifecycle to the host: it describes the settings, starts the lifecycle with
 * the runtime's adapter and offers the manual check as a route. All of this belongs to one effect,
 * whose cleanup undoes it.
 */
import type { Context } from '@tarnel-ai/korvel'
import v, { type Schema } from '@tarnel-ai/vettle'
import { DESKTOP_PACKAGE_NAME } from '../base/identity.ts'
import { MAX_TIMER_DELAY_MS } from '../base/timer.ts'
import { DESKTOP_UPDATE_CHECK_PATH } from '../contracts/routes.ts'
import { jsonRouteScope, rejectDesktopRequest } from '../plugin-kit/http/private-route.ts'
import { DEFAULT_VERSION_REQUEST_TIMEOUT_MS } from './check/installation-check.ts'
import { handleDesktopUpdateCheckRequest } from './check-route.ts'
import { type DesktopUpdatePolicy, startDesktopUpdateLifecycle } from './lifecycle/lifecycle.ts'

export const name = 'desktop-updates'
export const inject = ['desktopRuntime', 'webServer', 'connection']

const delay = (least: number, usual: number) =>
  v.number().step(1).min(least).max(MAX_TIMER_DELAY_MS).default(usual)

export type Config = DesktopUpdatePolicy
/**
 * By default the first check comes after one minute and the next ones six hours apart (21,600,000
 * ms). The first delay may be 0, the interval may not.
 */
export const Config: Schema<Config> = v.object({
  enabled: v.boolean().default(true),
  initialDelayMs: delay(0, 60_000),
  intervalMs: delay(1, 6 * 60 * 60_000),
  requestTimeoutMs: delay(1, DEFAULT_VERSION_REQUEST_TIMEOUT_MS),
})

export function apply(ctx: Context, policy: Config): void {
  const runtime = ctx.desktopRuntime
  ctx.effect(() => {
    const lifecycle = startDesktopUpdateLifecycle({
      adapter: runtime.updates,
      policy,
      // Passed as a function, so labels and notifications use the locale of the moment they are
      // built.
      locale: () => runtime.locale,
      registerTrayItem: (item) => runtime.registerTrayItem(item),
    })
    const scope = jsonRouteScope(ctx)
    const removeRoute = ctx.webServer.register({
      kind: 'exact',
      path: DESKTOP_UPDATE_CHECK_PATH,
      async handler(request, response) {
        // A rejected request ends here, before it can start a check.
        if (rejectDesktopRequest(ctx, request, response)) return
        await handleDesktopUpdateCheckRequest(request, response, scope, () => lifecycle.checkNow())
      },
    })
    return async () => {
      // The route goes first, so that no new request reaches a lifecycle being disposed of.
      removeRoute()
      await lifecycle.dispose()
    }
  }, `${DESKTOP_PACKAGE_NAME}: update polling, confirmation, and installer handoff`)
}
