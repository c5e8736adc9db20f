/*
 * Switches an HTTPS server on and off and reports its condition as frozen snapshots. The
 * constructor checks the options and copies the key material; after that, setEnabled queues each
 * switch behind the one before and resolves to the snapshot it ended in. While the server is on, a
 * request or upgrade is first put to admitsLanRequest with the snapshot's addresses, and then goes
 * to the relay or gets a 403. Server and relay target share one set of tracked sockets, which
 * switching off destroys.
 */
import { once } from 'node:events'
import { createServer, type Server } from 'node:https'
import type { Duplex } from 'node:stream'
import { desktopError, errorCode } from '../../contracts/errors.ts'
import { isCanonicalIpv4, isPort } from '../../contracts/network-access.ts'
import type { DesktopLanState } from '../../contracts/settings-view.ts'
import { answerText, refuseUpgrade } from '../../plugin-kit/http/answers.ts'
import { admitsLanRequest } from './edge-rules.ts'
import { RAW_REFUSAL_HEADERS, type RelayTarget, relayRequest, relayUpgrade } from './relay.ts'

export interface LanHttpsIngressOptions {
  readonly targetPort: number
  /** 0 lets the system choose, anew at every switch-on. */
  readonly requestedPort: number
  readonly key: string | Uint8Array
  readonly cert: string | Uint8Array
  readonly caFingerprint: string
  readonly allowedAddresses: readonly string[]
}

export type LanHttpsIngressState = DesktopLanState

export interface LanHttpsIngressSnapshot {
  readonly state: LanHttpsIngressState
  /** Only while ready. */
  readonly actualPort: number | null
  readonly addresses: readonly string[]
  readonly caFingerprint: string
  /** Only while failed. */
  readonly errorCode: string | null
}

/** The one way in for browsers on other machines: a TLS listener that relays to the loopback Web server. */
export class LanHttpsIngress {
  readonly #requestedPort: number
  readonly #material: { readonly key: Buffer; readonly cert: Buffer }
  readonly #target: RelayTarget
  readonly #sockets = new Set<Duplex>()
  #snapshot: LanHttpsIngressSnapshot
  #server: Server | undefined
  #transitions: Promise<unknown> = Promise.resolve()

  constructor(options: LanHttpsIngressOptions) {
    checkOptions(options)
    this.#requestedPort = options.requestedPort
    this.#material = { key: Buffer.from(options.key), cert: Buffer.from(options.cert) }
    this.#target = { port: options.targetPort, track: (socket) => this.#track(socket) }
    this.#snapshot = Object.freeze({
      state: 'inactive',
      actualPort: null,
      addresses: Object.freeze([...new Set(options.allowedAddresses)].sort()),
      caFingerprint: options.caFingerprint.trim(),
      errorCode: null,
    })
  }

  snapshot(): LanHttpsIngressSnapshot {
    return this.#snapshot
  }

  /** Transitions run one after another. A listener that cannot start gives `failed`, not a rejection. */
  setEnabled(enabled: boolean): Promise<LanHttpsIngressSnapshot> {
    // The state is looked at when the transition's turn comes, not when it is asked for, so
    // switching on and at once off does both and ends inactive. Neither switch rejects, which
    // matters because one rejection would fail the transitions queued after it.
    const transition = this.#transitions.then(() => (enabled ? this.#switchOn() : this.#switchOff()))
    this.#transitions = transition
    return transition
  }

  stop(): Promise<LanHttpsIngressSnapshot> {
    return this.setEnabled(false)
  }

  async #switchOn(): Promise<LanHttpsIngressSnapshot> {
    // Only ready returns early; after failed, a new server is made and tried.
    if (this.#snapshot.state === 'ready') return this.#snapshot
    this.#enter('starting')
    try {
      this.#server = this.#createServer()
      // once rejects if the server emits error first, so a taken port lands in the catch even
      // though the server has its own error listener. This binds all IPv4 interfaces; the
      // addresses are narrowed later, by the Host header.
      await once(this.#server.listen(this.#requestedPort, '0.0.0.0'), 'listening')
      const address = this.#server.address()
      if (typeof address !== 'object' || !address) throw desktopError('LAN HTTPS listener has no TCP address')
      return this.#enter('ready', { actualPort: address.port })
    } catch (cause) {
      await this.#close()
      const code = errorCode(cause) || (cause instanceof Error && cause.name) || 'UNKNOWN'
      return this.#enter('failed', { errorCode: code })
    }
  }

  async #switchOff(): Promise<LanHttpsIngressSnapshot> {
    await this.#close()
    return this.#enter('inactive')
  }

  #createServer(): Server {
    const { addresses } = this.#snapshot
    // By default Node itself answers an HTTP/1.1 request without Host with 400. With the check
    // off, the request reaches admitsLanRequest, where the empty host matches no address, and gets
    // the 403.
    const server = createServer({ ...this.#material, minVersion: 'TLSv1.2', requireHostHeader: false })
    // Some Node versions drop the headers beyond this count. Relayed without its length or its `upgrade`, what
    // follows a head would pass for a request that was never admitted. The head's size is limited anyway.
    server.maxHeadersCount = 0
    server.on('request', (request, response) => {
      if (admitsLanRequest(request.headersDistinct, addresses)) relayRequest(request, response, this.#target)
      else answerText(response, 403, 'forbidden')
    })
    server.on('upgrade', (request, socket, head) => {
      if (admitsLanRequest(request.headersDistinct, addresses))
        relayUpgrade(request, socket, head, this.#target)
      else refuseUpgrade(socket, 403, 'forbidden', RAW_REFUSAL_HEADERS)
    })
    // Emitted for the raw TCP connection before the TLS handshake, so a client that never finishes
    // the handshake is also cut on closing.
    server.on('connection', this.#target.track)
    server.on('clientError', (_error, socket) => socket.destroy())
    // A connection that could not be accepted, say for want of descriptors, must not end the Host.
    server.on('error', () => {})
    return server
  }

  #track(socket: Duplex): void {
    this.#sockets.add(socket)
    socket.once('close', () => this.#sockets.delete(socket))
  }

  async #close(): Promise<void> {
    const server = this.#server
    this.#server = undefined
    // Stops accepting before the sockets are destroyed, and is awaited only afterwards, since the
    // callback waits for them to end. A server that never listened passes an error to resolve,
    // which takes it as a plain value, so closing does not fail.
    const closed = server && new Promise((resolve) => server.close(resolve))
    for (const socket of this.#sockets) socket.destroy()
    this.#sockets.clear()
    await closed
  }

  #enter(state: LanHttpsIngressState, details?: { actualPort: number } | { errorCode: string }) {
    // Port and error are cleared before details is applied, so neither outlives its state. A
    // caller holding an earlier snapshot keeps it unchanged.
    this.#snapshot = Object.freeze({
      ...this.#snapshot,
      state,
      actualPort: null,
      errorCode: null,
      ...details,
    })
    return this.#snapshot
  }
}

function checkOptions(options: LanHttpsIngressOptions): void {
  const refuse = (problem: string) => desktopError(`LAN HTTPS ${problem}`)
  if (!isPort(options.targetPort)) throw refuse('target port must be an integer from 1 through 65535')
  if (!isPort(options.requestedPort, 0))
    throw refuse('requested port must be an integer from 0 through 65535')
  if (options.key.length === 0) throw refuse('private key must not be empty')
  if (options.cert.length === 0) throw refuse('certificate must not be empty')
  if (!options.caFingerprint.trim()) throw refuse('CA fingerprint must not be empty')
  for (const address of options.allowedAddresses) {
    if (!isCanonicalIpv4(address))
      throw desktopError(`invalid LAN HTTPS IPv4 address ${JSON.stringify(address)}`)
  }
}
