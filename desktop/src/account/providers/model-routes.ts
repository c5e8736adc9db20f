// How the ERP's providers appear in the framework's settings. Routes without our prefix are the user's own.
import type { SettingsPathOp } from '@tarnel-ai/tovu-settings'
import type { RemoteProviderConfig, RemoteProviderEntry } from './config.ts'

export const ERP_PROVIDER_ROUTE_PREFIX = 'erp-'

export type PersistedProviders = Readonly<Record<string, unknown>> | undefined

export interface DefaultModelSelection {
  /** A route key. */
  readonly provider: string
  readonly model: string
}

export function providerRouteKey({ id }: Pick<RemoteProviderEntry, 'id'>): string {
  return ERP_PROVIDER_ROUTE_PREFIX + id
}

export function providerApiKeyRef({ id }: Pick<RemoteProviderEntry, 'id'>): string {
  return `ERP_${id.replaceAll('-', '_').toUpperCase()}_API_KEY`
}

export function providerSettingsProfile(entry: RemoteProviderEntry): Record<string, unknown> {
  const { apiKey, displayName, api, baseURL, models } = entry
  return {
    // A reference without a stored value would fail every request of the route.
    ...(apiKey && { apiKeyEnv: providerApiKeyRef(entry) }),
    displayName,
    api,
    baseURL,
    // To the adapter an empty list means that the route serves nothing.
    ...(models.length > 0 && { models: structuredClone(models) }),
  }
}

/** The providers of an earlier sync that the ERP no longer delivers. */
export function staleProviders(
  persisted: PersistedProviders,
  config: RemoteProviderConfig,
): { id: string }[] {
  const delivered = config.providers.map(providerRouteKey)
  return Object.keys(persisted ?? {})
    .filter((key) => key.startsWith(ERP_PROVIDER_ROUTE_PREFIX) && !delivered.includes(key))
    .map((key) => ({ id: key.slice(ERP_PROVIDER_ROUTE_PREFIX.length) }))
}

export function providerSyncOps(
  persisted: PersistedProviders,
  config: RemoteProviderConfig,
): SettingsPathOp[] {
  const pathOf = (entry: { id: string }) => ['providers', providerRouteKey(entry)]
  return [
    ...staleProviders(persisted, config).map(
      (entry): SettingsPathOp => ({ op: 'unset', path: pathOf(entry) }),
    ),
    ...config.providers.map(
      (entry): SettingsPathOp => ({ op: 'set', path: pathOf(entry), value: providerSettingsProfile(entry) }),
    ),
  ]
}

/** The ERP's default, else its first model. */
export function defaultSelectionFor(config: RemoteProviderConfig): DefaultModelSelection | undefined {
  const offered = config.providers.flatMap(({ id, models }) =>
    models.map((model) => ({ provider: id, model: model.id })),
  )
  const wanted = config.default ?? offered[0]
  return wanted && { provider: providerRouteKey({ id: wanted.provider }), model: wanted.model }
}

/** Whether the saved selection still names something that is served, whoever saved it. */
export function defaultSelectionSurvives(
  saved: DefaultModelSelection | undefined,
  config: RemoteProviderConfig,
  registeredRoutes?: ReadonlySet<string>,
): boolean {
  if (!saved) return false
  if (!saved.provider.startsWith(ERP_PROVIDER_ROUTE_PREFIX))
    return registeredRoutes?.has(saved.provider) ?? true
  const models = config.providers.find((entry) => providerRouteKey(entry) === saved.provider)?.models
  // An empty list says nothing about which models the gateway serves.
  return models !== undefined && (models.length === 0 || models.some(({ id }) => id === saved.model))
}
