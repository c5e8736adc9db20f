// The model providers that the ERP assigns to a user. One fault anywhere refuses the whole answer.
import { isOneOf, isRecord, isWholeNumber } from '../../contracts/records.ts'

const MAX_PROVIDERS = 32
const MAX_MODELS = 100
const MAX_ID_CHARS = 64
const MAX_NAME_CHARS = 48
const MAX_URL_CHARS = 2048
const MAX_KEY_CHARS = 256
const MAX_MODEL_ID_CHARS = 128

const PROVIDER_ID = /^[a-z][a-z0-9-]*$/
const CONTROL_CHARACTER = /(?![\t\n\r])\p{Cc}/u
const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost', '[::1]']
const MODALITIES = ['text', 'image'] as const

export type RemoteModelModality = (typeof MODALITIES)[number]

export interface RemoteModelEntry {
  readonly id: string
  readonly name?: string
  readonly contextWindow?: number
  readonly maxTokens?: number
  /** Without `image` here, attached images never reach the model. */
  readonly input?: readonly RemoteModelModality[]
}

export interface RemoteProviderEntry {
  readonly id: string
  readonly displayName: string
  readonly baseURL: string
  /** The protocol that the gateway speaks. */
  readonly api: string
  readonly apiKey?: string
  readonly models: readonly RemoteModelEntry[]
}

export interface RemoteProviderConfig {
  readonly version: number
  readonly providers: readonly RemoteProviderEntry[]
  readonly default?: { readonly provider: string; readonly model: string }
}

export function parseRemoteProviderConfig(value: unknown): RemoteProviderConfig | undefined {
  if (!isRecord(value) || !isWholeNumber(value.version, 0)) return undefined
  const { version, default: wanted } = value
  const providers = parseEntries(value.providers, MAX_PROVIDERS, parseProvider)
  if (!providers) return undefined
  if (wanted === undefined) return Object.freeze({ version, providers })

  if (!isRecord(wanted)) return undefined
  const provider = providers.find(({ id }) => id === wanted.provider)
  const model = provider?.models.find(({ id }) => id === wanted.model)
  if (!provider || !model) return undefined
  return Object.freeze({
    version,
    providers,
    default: Object.freeze({ provider: provider.id, model: model.id }),
  })
}

function parseProvider(entry: Record<string, unknown>): RemoteProviderEntry | undefined {
  const { id, displayName, baseURL, api, apiKey } = entry
  const models = parseEntries(entry.models, MAX_MODELS, parseModel)
  if (!models || !isText(id, MAX_ID_CHARS) || !PROVIDER_ID.test(id)) return undefined
  if (!isLabel(displayName, MAX_NAME_CHARS) || !isLabel(api, MAX_ID_CHARS) || !isGatewayUrl(baseURL))
    return undefined
  if (apiKey !== undefined && (!isText(apiKey, MAX_KEY_CHARS) || apiKey === '')) return undefined
  return { id, displayName, baseURL, api, ...(apiKey && { apiKey }), models }
}

function parseModel(entry: Record<string, unknown>): RemoteModelEntry | undefined {
  const { id, name = '', contextWindow, maxTokens, input = [] } = entry
  if (!isLabel(id, MAX_MODEL_ID_CHARS) || !isText(name, MAX_NAME_CHARS) || !isModalityList(input))
    return undefined
  if (!isOptionalLimit(contextWindow) || !isOptionalLimit(maxTokens)) return undefined
  return {
    id,
    ...(name.trim() && { name }),
    ...(contextWindow && { contextWindow }),
    ...(maxTokens && { maxTokens }),
    ...(input.length > 0 && { input: Object.freeze([...input]) }),
  }
}

/** A bounded list of records that all parse, and that differ in their ids. */
function parseEntries<Entry extends { id: string }>(
  list: unknown,
  limit: number,
  parse: (entry: Record<string, unknown>) => Entry | undefined,
): readonly Entry[] | undefined {
  if (!Array.isArray(list) || list.length > limit) return undefined
  const entries = new Map<string, Entry>()
  for (const item of list) {
    const entry = isRecord(item) && parse(item)
    if (!entry || entries.has(entry.id)) return undefined
    entries.set(entry.id, Object.freeze(entry))
  }
  return Object.freeze([...entries.values()])
}

function isText(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.length <= limit && !CONTROL_CHARACTER.test(value)
}

function isLabel(value: unknown, limit: number): value is string {
  return isText(value, limit) && value.trim() !== ''
}

function isOptionalLimit(value: unknown): value is number | undefined {
  return value === undefined || isWholeNumber(value, 1)
}

function isModalityList(value: unknown): value is RemoteModelModality[] {
  return (
    Array.isArray(value) && value.every((item, at) => isOneOf(MODALITIES, item) && value.indexOf(item) === at)
  )
}

/** The key travels with every request, so it may go unencrypted only to this machine. */
function isGatewayUrl(value: unknown): value is string {
  const url = typeof value === 'string' && value.length <= MAX_URL_CHARS && URL.parse(value)
  if (!url || url.username || url.password || url.search || url.hash) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname))
}
