/*
 * Serves the request for an update check: it accepts only an empty body, awaits the `checkNow` it
 * was given and then replies that the check was accepted.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { DesktopAcceptance } from '../contracts/settings-view.ts'
import { type JsonRouteScope, parseEmptyBody, serveJsonRoute } from '../plugin-kit/http/json-route.ts'

/** Answers once the user has closed the check's last dialog. */
export function handleDesktopUpdateCheckRequest(
  request: IncomingMessage,
  response: ServerResponse,
  scope: JsonRouteScope,
  checkNow: () => Promise<void>,
): Promise<void> {
  return serveJsonRoute(request, response, scope, {
    parse: parseEmptyBody,
    invalid: 'invalid update check request',
    operation: 'check for updates',
    failure: [500, 'updates could not be checked'],
    async run() {
      // It returns no value, so the reply cannot say whether an update was found. A rejection is
      // not caught here but passes to `serveJsonRoute`.
      await checkNow()
      return { body: { accepted: true } satisfies DesktopAcceptance }
    },
  })
}
