// Makes the active home's model routes, keys and default model match what the ERP assigns to its user.
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent-default-model'
import { credentialRef } from '@tarnel-ai/tovu-credentials'
import type {} from '@tarnel-ai/tovu-llm'
import { errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import type { RemoteProviderConfig } from './config.ts'
import {
  fetchFailureDetail,
  fetchRemoteProviderConfig,
  type ProviderFetchRequest,
  providerConfigEndpointUrl,
} from './fetch.ts'
import {
  type DefaultModelSelection,
  defaultSelectionFor,
  defaultSelectionSurvives,
  type PersistedProviders,
  providerApiKeyRef,
  providerRouteKey,
  providerSyncOps,
  staleProviders,
} from './model-routes.ts'

const ROUTES_NAMESPACE = 'llm-pi-ai'
const DEFAULT_MODEL_NAMESPACE = 'agent-default-model'

/** No message holds a key or the token. */
export type ProviderSyncLog = (level: 'info' | 'warn' | 'error', message: string) => void

/**
 * The service handles are not options: syncRemoteProviders and its steps look those up on the
 * context.
 */
export interface ProviderSyncOptions {
  readonly apiBaseUrl: string
  /** The header's whole value. */
  readonly authorization: string
  /**
   * Defaults to the global `fetch`.
   */
  readonly request?: ProviderFetchRequest
  readonly log: ProviderSyncLog
}

/**
 * On failure `routes` is empty even if some keys or routes were already written, so it doesn't
 * show what is stored.
 */
export interface ProviderSyncResult {
  readonly ok: boolean
  /** Of the ERP's configuration; 0 when none was received. */
  readonly version: number
  readonly routes: readonly string[]
  readonly error?: string
}

/**
 * What the steps of one run share. `credentials` was checked before this is built, while the other
 * services are looked up by the step that needs them.
 */
interface Sync {
  readonly ctx: Context
  readonly credentials: Context['credentials']
  readonly config: RemoteProviderConfig
  readonly log: ProviderSyncLog
}

/**
 * The version stays 0 for a failure before a configuration arrived; later failures pass the
 * received one.
 */
export function failedSync(error: string, version = 0): ProviderSyncResult {
  return { ok: false, version, routes: [], error }
}

/** Never fails. What was written before a failure stays. */
export async function syncRemoteProviders(
  ctx: Context,
  { apiBaseUrl, authorization, request = fetch, log }: ProviderSyncOptions,
): Promise<ProviderSyncResult> {
  const endpoint = providerConfigEndpointUrl(apiBaseUrl)
  log('info', `provider sync: GET ${endpoint} with forwarded login JWT`)
  const fetched = await fetchRemoteProviderConfig(request, endpoint, authorization)
  if (fetched.outcome !== 'ok') {
    const detail = fetchFailureDetail(fetched)
    log('warn', `provider sync: fetch failed (${detail})`)
    return failedSync(`provider config fetch failed: ${detail}`)
  }
  const { config } = fetched
  log('info', `provider sync: received v${config.version} — ${summaryOf(config)}`)

  // Looked up before the first write, so without this service nothing changes, not even the
  // routes.
  const credentials = ctx.get('credentials')
  if (!credentials) {
    log('error', 'provider sync: credentials service unavailable')
    return failedSync('credentials service unavailable', config.version)
  }
  // Any step that throws ends the run here and skips the steps after it.
  try {
    await adopt({ ctx, credentials, config, log })
  } catch (cause) {
    log('error', `provider sync failed: ${errorMessage(cause)}`)
    return failedSync(errorMessage(cause), config.version)
  }
  const routes = config.providers.map(providerRouteKey)
  log('info', `provider sync: complete (v${config.version}, routes ${listed(routes)})`)
  return { ok: true, version: config.version, routes }
}

/**
 * Only the user's layer of the settings counts. Undefined when there is no settings service, no
 * such namespace or no record of providers.
 */
export function persistedUserProviders(ctx: Context): PersistedProviders {
  const { providers } = userLayer(ctx, ROUTES_NAMESPACE)
  return isRecord(providers) ? providers : undefined
}

/**
 * Half a selection counts as none: a provider with an empty or missing model gives undefined, and
 * settleDefaultModel then treats it as if nothing had been saved.
 */
export function persistedDefaultSelection(ctx: Context): DefaultModelSelection | undefined {
  const { provider, model } = userLayer(ctx, DEFAULT_MODEL_NAMESPACE)
  return typeof provider === 'string' && typeof model === 'string' && provider && model
    ? { provider, model }
    : undefined
}

/**
 * Falls back to an empty record, so that callers can destructure it without a check.
 */
function userLayer(ctx: Context, namespace: string): Record<string, unknown> {
  const descriptors = ctx.get('settings')?.describe()
  const layer = descriptors?.find(({ ns }) => ns === namespace)?.user
  return isRecord(layer) ? layer : {}
}

/** Keys come before their routes and go after them, so that no live route ever lacks its key. */
async function adopt(sync: Sync): Promise<void> {
  await storeKeys(sync)
  // Must be read before writeRoutes changes the settings: removeStaleKeys compares this earlier
  // state with the payload to find the withdrawn providers.
  const persisted = persistedUserProviders(sync.ctx)
  const saved = persistedDefaultSelection(sync.ctx)
  await writeRoutes(sync, persisted)
  await removeStaleKeys(sync, persisted)
  await settleDefaultModel(sync, saved)
}

/**
 * Runs one provider at a time. The first rejected write throws, so adopt never reaches the routes.
 */
async function storeKeys({ credentials, config, log }: Sync): Promise<void> {
  const stored: string[] = []
  const removed: string[] = []
  for (const entry of config.providers) {
    const reference = credentialRef(providerApiKeyRef(entry))
    // A provider delivered without a key, or with an empty one, loses the key stored for it
    // earlier.
    await (entry.apiKey ? credentials.set(reference, entry.apiKey) : credentials.unset(reference))
    const names = entry.apiKey ? stored : removed
    names.push(reference)
  }
  log(
    'info',
    `provider sync: credentials — stored ${listed(stored)}, removed ${listed(removed)} (values not logged)`,
  )
}

async function writeRoutes({ ctx, config, log }: Sync, persisted: PersistedProviders): Promise<void> {
  const operations = providerSyncOps(persisted, config)
  // Comes before the settings lookup, so a missing settings service matters only when there is
  // something to write.
  if (operations.length === 0) return log('info', 'provider sync: no settings changes to apply')
  const settings = ctx.get('settings')
  // Ends up as the `error` of the result; the keys stored just before remain.
  if (!settings) throw new Error('settings service unavailable')
  await settings.mutate(ROUTES_NAMESPACE, operations)
  const set = listed(config.providers.map(providerRouteKey))
  const unset = listed(staleProviders(persisted, config).map(providerRouteKey))
  log('info', `provider sync: ${ROUTES_NAMESPACE} settings — set ${set}, unset ${unset}`)
}

async function removeStaleKeys(
  { credentials, config, log }: Sync,
  persisted: PersistedProviders,
): Promise<void> {
  // A hand-written `erp-a_b` shares its reference with a delivered `a-b`.
  const live = config.providers.map(providerApiKeyRef)
  // Compared by key reference, not by route. If a hand-written `erp-a_b` is stale while `a-b` is
  // delivered, both yield the same name, and the filter spares the key that storeKeys has just
  // written.
  const stale = staleProviders(persisted, config)
    .map(providerApiKeyRef)
    .filter((name) => !live.includes(name))
  // Each removal fails on its own, so a stubborn reference stops neither the others nor the
  // default model step.
  for (const name of stale) {
    try {
      await credentials.unset(credentialRef(name))
    } catch {
      // No route names it any more.
    }
  }
  if (stale.length > 0) log('info', `provider sync: removed stale credential refs ${listed(stale)}`)
}

/**
 * A saved selection that still works wins over the one the ERP delivers. Only when there is none,
 * or it no longer survives, is the delivered one saved.
 */
async function settleDefaultModel(
  { ctx, config, log }: Sync,
  saved: DefaultModelSelection | undefined,
): Promise<void> {
  const llm = ctx.get('llm')
  // Stays undefined without the llm service, which differs from an empty set: the ids are then
  // unknown rather than none.
  const registered = llm && new Set(llm.listProviders().map(({ id }) => id))
  if (saved && defaultSelectionSurvives(saved, config, registered))
    return log('info', `provider sync: default model — kept ${nameOf(saved)} (still available)`)

  const wanted = defaultSelectionFor(config)
  // Leaves even a selection that did not survive in place, since there is nothing to put in its
  // stead.
  if (!wanted)
    return log('info', 'provider sync: no selectable model in this payload — default model left as is')
  const defaultModel = ctx.get('agentDefaultModel')
  // Only a warning: the keys and routes are in place by now, and the sync still counts as
  // complete.
  if (!defaultModel)
    return log('warn', 'provider sync: default model delivered but agentDefaultModel service unavailable')
  await defaultModel.saveSelection(wanted)
  const replaced = saved ? ` (replaced withdrawn ${nameOf(saved)})` : ''
  log('info', `provider sync: default model — ${nameOf(wanted)}${replaced}`)
}

/**
 * Goes to the log, so it names route, model count, API and base URL but never `apiKey`.
 */
function summaryOf(config: RemoteProviderConfig): string {
  const parts = config.providers.map(
    (entry) => `${providerRouteKey(entry)}: ${entry.models.length} model(s), ${entry.api}, ${entry.baseURL}`,
  )
  // Names a default only if the payload sets one, although settleDefaultModel asks
  // defaultSelectionFor in either case.
  const named = config.default && defaultSelectionFor(config)
  if (named) parts.push(`default ${nameOf(named)}`)
  // Without providers or a default the joined text is empty, and the fallback is shown.
  return parts.join('; ') || 'no providers'
}

function nameOf({ provider, model }: DefaultModelSelection): string {
  return `${provider}/${model}`
}

function listed(names: readonly string[]): string {
  return `[${names.join(', ')}]`
}
