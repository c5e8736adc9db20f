// What the private settings routes answer. Nothing here holds a path, a bundle name or a native failure.
import type { DesktopMarketSnapshot } from './market.ts'

export const DESKTOP_LAN_STATES = ['inactive', 'starting', 'ready', 'failed'] as const
export type DesktopLanState = (typeof DESKTOP_LAN_STATES)[number]

/** The most LAN addresses that the Host advertises and the settings page accepts. */
export const MAX_ADVERTISED_LAN_ADDRESSES = 32

export interface DesktopSettingsProfileView {
  readonly name: string
  readonly exists: boolean
  readonly webCapable: boolean
  readonly selectable: boolean
  readonly deletable: boolean
}

export interface DesktopSettingsFrView {
  /** The stored opt-in, which takes effect at the next start. */
  readonly requested: boolean
  readonly effective: boolean
}

export type DesktopSettingsMarketView = DesktopMarketSnapshot

export interface DesktopSettingsWebView {
  readonly localUrl: string
  readonly lanUrls: readonly string[]
  /** The edge as it runs, not the stored preference. */
  readonly lanState: DesktopLanState
  readonly lanError: string | null
  readonly lanCaFingerprint: string | null
  readonly lanCaUrls: readonly string[]
}

export interface DesktopSettingsResponse {
  /** The running generation's profile, also after another has been selected. */
  readonly current: string
  readonly profiles: readonly DesktopSettingsProfileView[]
  readonly fr: DesktopSettingsFrView
  readonly market: DesktopSettingsMarketView
  readonly web: DesktopSettingsWebView
}

export interface DesktopAcceptance {
  readonly accepted: true
}

export interface DesktopRestartAcceptance extends DesktopAcceptance {
  readonly restartRequired: boolean
}

export interface DesktopSettingsErrorResponse {
  readonly error: string
}
