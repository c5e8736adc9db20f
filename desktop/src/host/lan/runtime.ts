import { desktopError } from '../../contracts/errors.ts'
import type { DesktopLanState } from '../../contracts/settings-view.ts'
import type { DesktopLanHttpsCertificate, DesktopLanHttpsCertificateResult } from './certificate-types.ts'
import { LanHttpsIngress, type LanHttpsIngressSnapshot } from './ingress.ts'

export interface DesktopLanHttpsRuntimeOptions {
  readonly addresses: readonly string[]
  readonly certificate?: DesktopLanHttpsCertificate
  /** Asked only when the edge is wanted, and again each time until it has given a certificate. */
  prepareCertificate?(): Promise<DesktopLanHttpsCertificateResult>
  /** Reported when the edge is wanted and there is nobody to ask for a certificate. */
  readonly failureCode?: string
  readonly requestedPort?: number
}

export interface DesktopLanHttpsRuntimeSnapshot extends Omit<LanHttpsIngressSnapshot, 'caFingerprint'> {
  readonly caFingerprint: string | null
}

const UNAVAILABLE = 'certificate-unavailable'

/** Owns one generation's LAN edge, and keeps its TLS material out of every row's configuration. */
export class DesktopLanHttpsRuntime {
  readonly #options: DesktopLanHttpsRuntimeOptions
  readonly #addresses: readonly string[]
  #certificate: DesktopLanHttpsCertificate | undefined
  #failureCode: string
  #wanted = false
  #targetPort: number | undefined
  #ingress: LanHttpsIngress | undefined
  /** The state for as long as there is no ingress to ask. */
  #state: DesktopLanState = 'inactive'
  #transitions: Promise<unknown> = Promise.resolve()

  constructor(options: DesktopLanHttpsRuntimeOptions) {
    this.#options = options
    this.#addresses = Object.freeze([...options.addresses])
    this.#certificate = options.certificate
    this.#failureCode = options.failureCode ?? UNAVAILABLE
  }

  get caCertificate(): string | null {
    return this.#certificate?.caCertificate ?? null
  }

  attach(targetPort: number): void {
    if (this.#targetPort !== undefined && this.#targetPort !== targetPort)
      throw desktopError('LAN HTTPS runtime is already attached to another port')
    this.#targetPort = targetPort
    this.#createIngress()
  }

  snapshot(): DesktopLanHttpsRuntimeSnapshot {
    if (this.#ingress) return this.#ingress.snapshot()
    return Object.freeze({
      state: this.#state,
      actualPort: null,
      addresses: this.#addresses,
      caFingerprint: this.#certificate?.caFingerprint ?? null,
      errorCode: this.#state === 'failed' ? this.#failureCode : null,
    })
  }

  async setEnabled(enabled: boolean): Promise<DesktopLanHttpsRuntimeSnapshot> {
    if (typeof enabled !== 'boolean') throw desktopError('LAN HTTPS enabled state must be a boolean')
    // Noted at once: a switch-on still waiting for its certificate must not open a listener after this.
    this.#wanted = enabled
    const transition = this.#transitions.then(() => this.#switch(enabled))
    this.#transitions = transition.catch(() => {})
    return transition
  }

  stop(): Promise<DesktopLanHttpsRuntimeSnapshot> {
    return this.setEnabled(false)
  }

  async #switch(enabled: boolean): Promise<DesktopLanHttpsRuntimeSnapshot> {
    if (enabled && this.#wanted && !this.#certificate) await this.#obtainCertificate()
    const on = enabled && this.#wanted
    if (this.#ingress) return this.#ingress.setEnabled(on)
    this.#state = on ? 'failed' : 'inactive'
    return this.snapshot()
  }

  async #obtainCertificate(): Promise<void> {
    if (!this.#options.prepareCertificate) return
    this.#state = 'starting'
    try {
      const result = await this.#options.prepareCertificate()
      if ('certificate' in result) this.#certificate = result.certificate
      else this.#failureCode = result.failureCode
    } catch {
      this.#failureCode = UNAVAILABLE
    }
    this.#createIngress()
  }

  #createIngress(): void {
    if (this.#ingress || !this.#certificate || this.#targetPort === undefined) return
    const { key, cert, caFingerprint, addresses } = this.#certificate
    this.#ingress = new LanHttpsIngress({
      targetPort: this.#targetPort,
      requestedPort: this.#options.requestedPort ?? 0,
      key,
      cert,
      caFingerprint,
      allowedAddresses: addresses,
    })
  }
}
