import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Context } from '@tarnel-ai/korvel'
import type { WebHandler } from '@tarnel-ai/tovu-host-webserver'
import { logFailure } from '../../base/error-log.ts'
import { desktopLoopbackOrigin } from '../../contracts/network-access.ts'
import type {} from '../services.ts'
import { answerBare } from './answers.ts'
import type { JsonRouteScope } from './json-route.ts'

/** Answers a request that the framework's connection service does not trust, and says whether it did. */
export function rejectDesktopRequest(
  ctx: Context,
  request: IncomingMessage,
  response: ServerResponse,
): boolean {
  const status = ctx.connection.requestRejection(request)
  if (status === undefined) return false
  answerBare(response, status, status === 401 ? 'unauthorized' : 'forbidden')
  return true
}

/** A route for as long as the plugin lives. Only the browser gate stands in front of it. */
export function mountRoute(ctx: Context, label: string, path: string, handler: WebHandler): void {
  ctx.effect(() => ctx.webServer.register({ kind: 'exact', path, handler }), `tovu-plugin-desktop: ${label}`)
}

/** A route for trusted connections only. */
export function mountPrivateRoute(ctx: Context, label: string, path: string, handler: WebHandler): void {
  mountRoute(ctx, label, path, async (request, response) => {
    if (!rejectDesktopRequest(ctx, request, response)) await handler(request, response)
  })
}

export function jsonRouteScope(ctx: Context): JsonRouteScope {
  return {
    expectedOrigin: desktopLoopbackOrigin(ctx.webServer.port),
    reportError: (operation, cause) => logFailure(ctx.logger, `failed to ${operation}`)(cause),
  }
}
