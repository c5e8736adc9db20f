/**
 * Turns a colour scheme into the custom properties that style the page. Colours are kept as pairs,
 * one value per scheme, while fonts and motion are the same in both. `designTokens` picks from the
 * pairs, adds the shared values and prefixes all names alike.
 */
export type ColorScheme = 'light' | 'dark'

const SANS =
  '-apple-system, "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif'

/**
 * The order within a pair matters: light first, then dark. For the dark scheme, `alias-bg-base`
 * becomes `--vrx-alias-bg-base` with the value `#17181c`.
 */
const COLORS: Record<string, [light: string, dark: string]> = {
  'alias-bg-base': ['#ffffff', '#17181c'],
  'alias-bg-container': ['#ffffff', '#212329'],
  'alias-bg-layer-1': ['#f6f7f9', '#1d1e23'],
  'alias-bg-layer-2': ['#eef0f4', '#2a2c33'],
  'alias-bg-mask': ['rgb(15 17 21 / 45%)', 'rgb(0 0 0 / 60%)'],
  'alias-border-l1': ['#e7e9ee', '#2c2e35'],
  'alias-border-l2': ['#d5d9e0', '#3d4049'],
  'alias-label-primary': ['#1b1d22', '#eceef2'],
  'alias-label-secondary': ['#5d6470', '#a3a9b5'],
  'alias-label-tertiary': ['#868d99', '#7b818d'],
  'alias-label-primary-foreground': ['#ffffff', '#ffffff'],
  'alias-brand-primary': ['#2a6fe8', '#6aa2ff'],
  'alias-button-primary-fill': ['#2a6fe8', '#3173e6'],
  'alias-button-primary-hover': ['#1f5fd1', '#4684f0'],
  'alias-interactive-bg-hover': ['rgb(27 35 52 / 5%)', 'rgb(255 255 255 / 6%)'],
  'alias-interactive-bg-active': ['rgb(27 35 52 / 8%)', 'rgb(255 255 255 / 10%)'],
  'alias-state-error-primary': ['#d2323a', '#ff7b80'],
  'alias-state-success-primary': ['#178a4c', '#52c787'],
  'alias-state-warning-primary': ['#a86400', '#f0b34e'],
  'specific-sidebar-fill': ['#f6f7f9', '#1d1e23'],
}

const SHARED: Record<string, string> = {
  'font-family': SANS,
  'font-base-14': `400 14px/22px ${SANS}`,
  'font-sm-13': `400 13px/20px ${SANS}`,
  'font-xs-13': `400 13px/18px ${SANS}`,
  'transition-duration-slow': '0.25s',
  'ease-in-out': 'cubic-bezier(0.4, 0, 0.2, 1)',
}

/** Custom property to value. */
export function designTokens(scheme: ColorScheme): Record<string, string> {
  // A new object for each call, so a caller that changes it doesn't affect the tables.
  const tokens: Record<string, string> = {}
  for (const [name, [light, dark]] of Object.entries(COLORS))
    tokens[`--vrx-${name}`] = scheme === 'dark' ? dark : light
  // Written after the colours, so a name present in both tables would end up with the shared
  // value.
  for (const [name, value] of Object.entries(SHARED)) tokens[`--vrx-${name}`] = value
  return tokens
}
