// Nothing that the Host answers reaches the page's state before it has passed through here.

import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { type DesktopMarketProviderName, isDesktopMarketProviderName } from '../../contracts/market.ts'
import { DESKTOP_LOOPBACK_HOST, isCanonicalIpv4 } from '../../contracts/network-access.ts'
import { hasExactKeys, isOneOf, isRecord } from '../../contracts/records.ts'
import { DESKTOP_LAN_HTTPS_CA_PATH } from '../../contracts/routes.ts'
import {
  DESKTOP_LAN_STATES,
  type DesktopRestartAcceptance,
  type DesktopSettingsFrView,
  type DesktopSettingsProfileView,
  type DesktopSettingsResponse,
  type DesktopSettingsWebView,
  MAX_ADVERTISED_LAN_ADDRESSES as MAX_LAN_URLS,
} from '../../contracts/settings-view.ts'

export type DesktopProfileView = DesktopSettingsProfileView
export type DesktopWebView = DesktopSettingsWebView

/** Retired provider names pass unchanged. */
export interface DesktopMarketView {
  readonly requested: DesktopMarketProviderName
  readonly effective: DesktopMarketProviderName
  readonly legacyDefaulted: boolean
}

/**
 * Differs from the contract's response only in `market`, whose names may be any that
 * `isDesktopMarketProviderName` accepts.
 */
export interface DesktopSettingsView extends Omit<DesktopSettingsResponse, 'market'> {
  readonly market: DesktopMarketView
}

/**
 * The limits are inclusive: 256 profiles pass, 257 make the whole answer fail.
 */
const MAX_PROFILES = 256
const MAX_PROFILE_NAME_LENGTH = 255
const MAX_URL_LENGTH = 2048
const MAX_LAN_ERROR_LENGTH = 128
/**
 * Exactly one parameter, with 43 letters, digits, `_` or `-`. The anchors refuse anything after
 * it, such as `&next=a`.
 */
const BROWSER_AUTH_TOKEN_QUERY = /^\?token=[\w-]{43}$/
/** A category, so that no path or free text gets through. */
const LAN_ERROR_PATTERN = /^[A-Za-z0-9][\w.-]*$/
/**
 * Lower case only, so that a fingerprint has a single spelling.
 */
const SHA256_FINGERPRINT_PATTERN = /^[0-9a-f]{64}$/
/**
 * `web` must have these keys and no others. Elsewhere in the view an unknown key is dropped
 * instead of refused.
 */
const WEB_KEYS = ['localUrl', 'lanUrls', 'lanState', 'lanError', 'lanCaFingerprint', 'lanCaUrls']

const isBoolean = (value: unknown) => typeof value === 'boolean'
const isList = (value: unknown, most: number): value is unknown[] =>
  Array.isArray(value) && value.length <= most
const isText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= longest
/**
 * A set drops repeats, so two equal strings make its size smaller than the length.
 */
const isUnique = (values: readonly string[]) => new Set(values).size === values.length
const isLanHost = (host: string) => isCanonicalIpv4(host) && !host.startsWith('127.') && host !== '0.0.0.0'

function isFrView(value: unknown): value is DesktopSettingsFrView {
  return isRecord(value) && isBoolean(value.requested) && isBoolean(value.effective)
}

function isMarketView(value: unknown): value is DesktopMarketView {
  if (!isRecord(value)) return false
  return (
    [value.requested, value.effective].every(isDesktopMarketProviderName) && isBoolean(value.legacyDefaulted)
  )
}

/**
 * Being an assertion, it also narrows types: after the call in `browserUrl`, the compiler knows
 * that `url` is defined.
 */
function check(condition: boolean, fault: string): asserts condition {
  if (!condition) throw desktopError(`${fault} in settings response`)
}

/** Only a URL in canonical form, and without credentials or a fragment. */
function plainUrl(value: unknown): URL | undefined {
  const url = isText(value, MAX_URL_LENGTH) ? attempt(() => new URL(value)) : undefined
  return url && value === url.origin + url.pathname + url.search ? url : undefined
}

/**
 * `protocol` includes the colon, as in `URL.protocol`. `isHost` is given the name without the
 * port, so the port is left open.
 */
function browserUrl(value: unknown, protocol: string, isHost: (host: string) => boolean): string {
  const url = plainUrl(value)
  // An undefined `url` already fails the first comparison, so the later ones can read its
  // properties.
  check(
    url?.protocol === protocol &&
      isHost(url.hostname) &&
      url.pathname === '/' &&
      BROWSER_AUTH_TOKEN_QUERY.test(url.search),
    'invalid browser URL',
  )
  return url.href
}

/**
 * Unlike a browser URL, this one carries no token. A lone `?` at the end gives an empty `search`,
 * but `plainUrl` has refused it by then, since the rebuilt text lacks it.
 */
function caUrl(value: unknown): string {
  const url = plainUrl(value)
  check(
    url?.protocol === 'https:' &&
      isLanHost(url.hostname) &&
      url.pathname === DESKTOP_LAN_HTTPS_CA_PATH &&
      !url.search,
    'invalid LAN CA URL',
  )
  return url.href
}

function parseProfile(value: unknown): DesktopProfileView {
  // Anything but a record becomes `{}`, whose missing fields then fail the checks below with the
  // same error.
  const { name, exists, webCapable, selectable, deletable } = isRecord(value) ? value : {}
  if (
    isText(name, MAX_PROFILE_NAME_LENGTH) &&
    isBoolean(exists) &&
    isBoolean(webCapable) &&
    isBoolean(selectable) &&
    isBoolean(deletable)
  )
    return Object.freeze({ name, exists, webCapable, selectable, deletable })
  throw desktopError('invalid profile settings response')
}

export function parseDesktopSettingsView(value: unknown): DesktopSettingsView {
  // The default for `fr` applies only when the field is absent. A `null` is kept, and fails
  // `isFrView`.
  const {
    current,
    profiles: listed,
    fr = { requested: false, effective: false },
    market,
    web,
  } = isRecord(value) ? value : {}
  // Shapes come first, because the steps below rely on the types narrowed here: they map over the
  // lists and read `web` without asking again.
  if (
    !isText(current, MAX_PROFILE_NAME_LENGTH) ||
    !isList(listed, MAX_PROFILES) ||
    !isFrView(fr) ||
    !isMarketView(market) ||
    !hasExactKeys(web, WEB_KEYS) ||
    !isList(web.lanUrls, MAX_LAN_URLS) ||
    !isList(web.lanCaUrls, MAX_LAN_URLS) ||
    !isOneOf(DESKTOP_LAN_STATES, web.lanState)
  )
    throw desktopError('invalid Desktop settings response')

  const profiles = Object.freeze(listed.map(parseProfile))
  // The local URL has to be plain HTTP on the loopback host, the LAN ones HTTPS on a LAN address.
  const localUrl = browserUrl(web.localUrl, 'http:', (host) => host === DESKTOP_LOOPBACK_HOST)
  const lanUrls = Object.freeze(web.lanUrls.map((url) => browserUrl(url, 'https:', isLanHost)))
  const lanCaUrls = Object.freeze(web.lanCaUrls.map(caUrl))
  const { lanState, lanError, lanCaFingerprint } = web
  // The pattern allows no slash, so `/etc/ssl` is refused while `EADDRINUSE` passes.
  check(
    lanError === null || (isText(lanError, MAX_LAN_ERROR_LENGTH) && LAN_ERROR_PATTERN.test(lanError)),
    'invalid LAN HTTPS error',
  )
  check(
    lanCaFingerprint === null ||
      (typeof lanCaFingerprint === 'string' && SHA256_FINGERPRINT_PATTERN.test(lanCaFingerprint)),
    'invalid LAN CA fingerprint',
  )
  check(isUnique(profiles.map(({ name }) => name)), 'duplicate profile')
  check(isUnique(lanUrls) && isUnique(lanCaUrls), 'duplicate LAN URL')
  // Holds in both directions: `ready` without a URL is refused, and so is a URL in any other
  // state.
  check((lanState === 'ready') === lanUrls.length > 0, 'inconsistent LAN HTTPS state')
  // An error requires the state `failed`, but `failed` may come without an error.
  check(lanError === null || lanState === 'failed', 'inconsistent LAN HTTPS error')

  const { requested, effective, legacyDefaulted } = market
  // Built anew from named fields and frozen at each level, so nothing unlisted comes along and no
  // consumer can change what others see.
  return Object.freeze({
    current,
    profiles,
    fr: Object.freeze({ requested: fr.requested, effective: fr.effective }),
    market: Object.freeze({ requested, effective, legacyDefaulted }),
    web: Object.freeze({ localUrl, lanUrls, lanState, lanError, lanCaFingerprint, lanCaUrls }),
  })
}

export function parseDesktopRestartAcceptance(value: unknown): DesktopRestartAcceptance {
  // Further keys are tolerated and dropped here, but `restartRequired` must be present as a
  // boolean.
  if (!isRecord(value) || value.accepted !== true || !isBoolean(value.restartRequired))
    throw desktopError('invalid Desktop restart response')
  return Object.freeze({ accepted: true, restartRequired: value.restartRequired })
}

/**
 * Returns nothing: not throwing is the success. A second key is refused, so `{ accepted: true,
 * more: 1 }` fails.
 */
export function parseDesktopActionAcceptance(value: unknown): void {
  if (!hasExactKeys(value, ['accepted']) || value.accepted !== true)
    throw desktopError('invalid Desktop action response')
}
