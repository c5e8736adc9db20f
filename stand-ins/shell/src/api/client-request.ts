/*
 * Puts Electron's event interface over one Node HTTP or HTTPS request. The constructor forwards
 * the inner request's events to this emitter, and nothing is sent until `end()`. An answer comes
 * out as either `redirect` or `response`.
 */
import { EventEmitter } from 'node:events'
import http from 'node:http'
import https from 'node:https'
import { unsupported } from '../unsupported.ts'
import { completeClass, type Subset } from './surface.ts'

/** What `net.request` gives, for a request without a body that follows no redirect. */
export class ClientRequest extends EventEmitter implements Subset<Electron.ClientRequest, 'end'> {
  readonly #request: http.ClientRequest
  #aborted = false

  constructor({ url = '', method = 'GET', headers, redirect }: Electron.ClientRequestConstructorOptions) {
    super()
    if (redirect !== 'manual') throw unsupported('net.request that follows redirects')
    this.#request = (url.startsWith('https:') ? https : http).request(url, { method, headers })
    // The flag is read when the error arrives, so an error caused by `abort()` is swallowed.
    this.#request.on('error', (cause) => this.#aborted || this.emit('error', cause))
    this.#request.on('response', (response) => {
      const { statusCode = 0, headers } = response
      const target = headers.location && URL.parse(headers.location, url)
      // A 304, or a 302 without a parsable `location`, counts as an ordinary response.
      if (!target || ![301, 302, 303, 307, 308].includes(statusCode))
        return void this.emit('response', response)
      this.emit('redirect', statusCode, method, target.href, response.headersDistinct)
      this.#request.destroy(new Error('Redirect was cancelled'))
    })
  }

  end(): this {
    this.#request.end()
    return this
  }

  abort(): void {
    if (this.#aborted) return
    this.#aborted = true
    this.#request.destroy()
    // Deferred, so a listener added right after `abort()` still hears the event.
    process.nextTick(() => this.emit('abort'))
  }
}

completeClass(ClientRequest)
