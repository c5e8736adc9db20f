/*
 * Turns a settings row and the environment into one complete image configuration, then picks the
 * model for each call from it. `resolveImageToolConfig` fills every gap with a default, so later
 * code needs no fallbacks of its own. `resolveImageModel` takes that result and the tier a call
 * asked for, and explains itself when it had to use another tier.
 */
import { MAX_TIMER_DELAY_MS } from '../../base/timer.ts'
import { isOneOf } from '../../contracts/records.ts'

/**
 * The type, the check and the list of choices shown in a note all derive from this array, so a new
 * tier starts here. The two records below then fail to compile until they have an entry for it.
 */
export const IMAGE_TIER_NAMES = ['commercial', 'standard', 'fast'] as const
export type ImageTier = (typeof IMAGE_TIER_NAMES)[number]

export const IMAGE_TIER_MODELS: Readonly<Record<ImageTier, string>> = {
  commercial: 'gemini-3-pro-image-preview',
  standard: 'gemini-3.1-flash-image',
  fast: 'gemini-2.5-flash-image',
}

export const IMAGE_TIER_LABELS: Readonly<Record<ImageTier, string>> = {
  commercial: '商用档',
  standard: '标准档',
  fast: '快速档',
}

export const DEFAULT_IMAGE_TIER: ImageTier = 'commercial'
export const DEFAULT_IMAGE_MODEL = IMAGE_TIER_MODELS[DEFAULT_IMAGE_TIER]
export const DEFAULT_IMAGE_TIMEOUT_MS = 180_000

/** The relay's path carries an access token, so its address is a setting of the delivered product. */
export const DEFAULT_IMAGE_RELAY_BASE = ''
export const DEFAULT_IMAGE_API_KEY = 'relay-supplies-real-key'

/**
 * Settings as they were entered, before trimming or checking. The tier is a plain string because
 * an unknown name has to be accepted here and replaced later.
 */
export interface ImageToolConfig {
  /** The relay's root, or one complete endpoint whose model is replaced per call. */
  readonly endpoint?: string
  readonly apiKey?: string
  /** Beats every tier. */
  readonly model?: string
  readonly tier?: string
  readonly timeoutMs?: number
}

export interface ResolvedImageToolConfig {
  readonly endpoint: string
  readonly apiKey: string
  readonly tier: ImageTier
  readonly model: string
  /**
   * Present only if a model was set explicitly. `model` alone cannot tell that apart from the
   * tier's own model.
   */
  readonly modelOverride?: string
  readonly timeoutMs: number
}

export interface ImageTierChoice {
  readonly tier: ImageTier
  readonly model: string
  readonly overridden: boolean
  /** For the model, when it asked for a tier that does not exist. */
  readonly note?: string
}

/**
 * Gives the first value that is not blank, trimmed: undefined, `' '`, `' b '` gives `b`. It never
 * returns an empty string, so callers can fall back with `??`.
 */
function firstSet(...values: (string | undefined)[]): string | undefined {
  return values.map((value) => value?.trim()).find(Boolean)
}

export function isImageTier(value: string | undefined): value is ImageTier {
  return isOneOf(IMAGE_TIER_NAMES, value)
}

/**
 * Names must match exactly apart from surrounding space; anything else, `Ultra` or `Fast`
 * included, becomes the default tier.
 */
export function normalizeImageTier(value: string | undefined): ImageTier {
  const name = value?.trim()
  return isImageTier(name) ? name : DEFAULT_IMAGE_TIER
}

export function defaultImageEndpoint(environment: NodeJS.ProcessEnv): string {
  return (
    firstSet(environment.TOVU_GENERATE_IMAGE_ENDPOINT, environment.GEMINI_RELAY_BASE) ??
    DEFAULT_IMAGE_RELAY_BASE
  )
}

export function defaultImageApiKey(environment: NodeJS.ProcessEnv): string {
  return firstSet(environment.TOVU_GENERATE_IMAGE_API_KEY) ?? DEFAULT_IMAGE_API_KEY
}

/** The row beats the environment, which beats the default. An unusable value counts as unset. */
export function resolveImageToolConfig(
  row: ImageToolConfig = {},
  environment = process.env,
): ResolvedImageToolConfig {
  // The choice between row and environment is made before the name is checked, so an unknown tier
  // in the row leads to the default and not to the environment's tier.
  const tier = normalizeImageTier(firstSet(row.tier, environment.TOVU_GENERATE_IMAGE_TIER))
  const modelOverride = firstSet(row.model, environment.TOVU_GENERATE_IMAGE_MODEL)
  // A missing or non-numeric value becomes NaN and a blank string 0, and both fail the test, so
  // the search moves on. With 1.5 in the row and `9999999999` in the environment the second is
  // taken, then capped below, because Node fires a timer with too long a delay almost at once.
  const timeoutMs = [row.timeoutMs, environment.TOVU_GENERATE_IMAGE_TIMEOUT_MS]
    .map(Number)
    .find((ms) => Number.isSafeInteger(ms) && ms > 0)
  return {
    endpoint: firstSet(row.endpoint) ?? defaultImageEndpoint(environment),
    apiKey: firstSet(row.apiKey) ?? defaultImageApiKey(environment),
    tier,
    model: modelOverride ?? IMAGE_TIER_MODELS[tier],
    ...(modelOverride && { modelOverride }),
    timeoutMs: Math.min(timeoutMs ?? DEFAULT_IMAGE_TIMEOUT_MS, MAX_TIMER_DELAY_MS),
  }
}

/**
 * An unknown tier falls back to the configured one, which may differ from the built-in default. An
 * explicit model wins in either case, while the tier is still reported.
 */
export function resolveImageModel(
  requestedTier: string | undefined,
  config: ResolvedImageToolConfig,
): ImageTierChoice {
  const requested = firstSet(requestedTier)
  const tier = isImageTier(requested) ? requested : config.tier
  const choice = {
    tier,
    model: config.modelOverride ?? IMAGE_TIER_MODELS[tier],
    overridden: config.modelOverride !== undefined,
  }
  // No note if the call named no tier or got the one it named. Asking for `ultra` with `standard`
  // configured yields `standard` and a note listing the valid names.
  if (!requested || requested === tier) return choice
  return {
    ...choice,
    note: `指定的画质档 ${requested} 不认识，已按默认档 ${tier} 出图（可选：${IMAGE_TIER_NAMES.join(' / ')}）。`,
  }
}
