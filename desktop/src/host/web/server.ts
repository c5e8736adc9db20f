import type { IncomingMessage } from 'node:http'
import type { Context } from '@tarnel-ai/korvel'
import {
  type WebHandler,
  type WebRoute,
  WebServer,
  type WebServerConfig,
  type WebUpgradeRoute,
} from '@tarnel-ai/tovu-host-webserver'
import { desktopError, errorCode } from '../../contracts/errors.ts'
import { DESKTOP_LOOPBACK_HOST, isPort } from '../../contracts/network-access.ts'
import { isOneOf } from '../../contracts/records.ts'
import { answerText, refuseUpgrade } from '../../plugin-kit/http/answers.ts'
import type {} from '../services.ts'
import { decideDesktopBrowserAccess } from './browser-access.ts'

export const DESKTOP_WEB_PORT_RETRY_LIMIT = 32

/** Windows denies access to the blocks of ports that it sets aside for virtual machines and containers. */
const UNAVAILABLE = ['EADDRINUSE', 'EACCES']

/** The framework's Web server on loopback only, with the browser gate before every plugin's handlers. */
export class DesktopWebServer extends WebServer {
  readonly #config: WebServerConfig

  constructor(ctx: Context, config: WebServerConfig) {
    if (config.host !== DESKTOP_LOOPBACK_HOST)
      throw desktopError('Desktop WebServer requires loopback until LAN HTTPS is available')
    super(ctx, config)
    this.#config = config
  }

  /**
   * A port that is taken is followed by the next ones, and at last by one of the system's choice. So read the
   * port from the service, not from the settings.
   */
  override async onStart(): Promise<void> {
    const last = this.#config.port + DESKTOP_WEB_PORT_RETRY_LIMIT
    for (;;) {
      try {
        return await super.onStart()
      } catch (cause) {
        const { port } = this.#config
        if (port === 0 || !isOneOf(UNAVAILABLE, errorCode(cause))) throw cause
        await this.closeListener().catch(() => {})
        this.#config.port = port < last && isPort(port + 1) ? port + 1 : 0
      }
    }
  }

  override register(route: WebRoute): () => void {
    return super.register({ ...route, handler: this.#gated(route.handler) })
  }

  override registerFallback(handler: WebHandler): () => void {
    return super.registerFallback(this.#gated(handler))
  }

  override registerUpgrade(route: WebUpgradeRoute): () => void {
    return super.registerUpgrade({
      ...route,
      handler: (request, socket, head) =>
        this.#admits(request)
          ? route.handler(request, socket, head)
          : refuseUpgrade(socket, 403, 'forbidden'),
    })
  }

  #gated(handler: WebHandler): WebHandler {
    return (request, response) =>
      this.#admits(request) ? handler(request, response) : answerText(response, 403, 'forbidden')
  }

  #admits(request: IncomingMessage): boolean {
    // Without the launcher there is no main window to tell apart from a browser.
    const access = this.ctx.get('desktopBrowserAccess')
    return !access || decideDesktopBrowserAccess(access, request) !== 'denied'
  }
}
