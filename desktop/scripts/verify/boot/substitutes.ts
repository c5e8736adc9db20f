// What both boot verifications put in place of the launcher.
import type { Context } from '@tarnel-ai/korvel'
import type { DesktopShellSpec } from '../../../src/contracts/runtime.ts'
import type { DesktopLanHttpsRuntimeSnapshot } from '../../../src/host/lan/runtime.ts'
import { check } from '../check.ts'
import { suspendVariables } from '../environment.ts'

export const doNothing = () => {}
export const resolveAtOnce = async () => {}

/** 43 base64url characters. It guards nothing: its Host lives for one run, in an empty home. */
export function fixedToken(byte: number): string {
  return Buffer.alloc(32, byte).toString('base64url')
}

const INACTIVE: DesktopLanHttpsRuntimeSnapshot = Object.freeze({
  state: 'inactive',
  actualPort: null,
  addresses: Object.freeze([]),
  caFingerprint: null,
  errorCode: null,
})

export const INERT_LAN_HTTPS = {
  caCertificate: null,
  attach: doNothing,
  snapshot: () => INACTIVE,
  setEnabled: async () => INACTIVE,
  stop: async () => INACTIVE,
}

/** Holds what `desktop-shell` hands to the runtime. */
export class ScheduledShell {
  #spec: DesktopShellSpec | undefined

  readonly schedule = (spec: DesktopShellSpec) => {
    this.#spec = spec
    return resolveAtOnce
  }

  get spec(): DesktopShellSpec {
    check(this.#spec, 'desktop shell was not registered')
    return this.#spec
  }
}

/** Makes every row resolve through the public hooks, as in the packaged application, and provides the services. */
export function provideSubstitutes(ctx: Context, services: Record<string, unknown>): void {
  ctx.loader.internal = undefined
  for (const [name, service] of Object.entries(services)) ctx.reflect.provide(name, service)
}

/** Keeps a row that looks the home up by itself out of the real one. The result undoes it. */
export function enterHome(home: string): () => void {
  const restore = suspendVariables(['TOVU_HOME'])
  process.env.TOVU_HOME = home
  return restore
}
