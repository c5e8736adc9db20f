import { isOneOf } from './records.ts'

/** The choice between providers is gone: the agent market is part of every generation. */
export type DesktopMarketProvider = 'disabled'

/** Earlier releases stored and sent the other two names. They now mean `disabled`. */
const DESKTOP_MARKET_PROVIDER_NAMES = ['disabled', 'community-market', 'tovu-market'] as const
export type DesktopMarketProviderName = (typeof DESKTOP_MARKET_PROVIDER_NAMES)[number]

export interface DesktopMarketSnapshot {
  readonly requested: DesktopMarketProvider
  readonly effective: DesktopMarketProvider
  /** An absent or unreadable state produced the default. */
  readonly legacyDefaulted: boolean
}

export function isDesktopMarketProviderName(value: unknown): value is DesktopMarketProviderName {
  return isOneOf(DESKTOP_MARKET_PROVIDER_NAMES, value)
}
