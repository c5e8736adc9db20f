import { callErp, type ErpRequest, withoutTrailingSlashes } from '../erp-request.ts'
import { parseRemoteProviderConfig, type RemoteProviderConfig } from './config.ts'

const MAX_ANSWER_BYTES = 4 * 1024 * 1024

export type ProviderFetchRequest = ErpRequest

export type RemoteProviderFetchOutcome =
  | { readonly outcome: 'ok'; readonly config: RemoteProviderConfig }
  | { readonly outcome: 'http-error'; readonly status: number }
  | { readonly outcome: 'network-error' | 'invalid-payload' }

export function resolveProviderApiBaseUrl(configured?: string, { env = process.env } = {}): string {
  const root = configured?.trim() || env.DESKTOP_OFFICIAL_API_BASE_URL?.trim()
  if (root) return withoutTrailingSlashes(root)
  throw new Error(
    '未配置模型供应商 API 地址：请提供 .env.dev/.env.e2e/.env.prod（DESKTOP_OFFICIAL_API_BASE_URL）或插件 config providerApiBaseUrl',
  )
}

export function providerConfigEndpointUrl(apiBaseUrl: string): string {
  return `${withoutTrailingSlashes(apiBaseUrl)}/model-providers/v1/config`
}

/** Never fails. The cause of a failure is dropped, because a parser's message may quote a key. */
export function fetchRemoteProviderConfig(
  request: ProviderFetchRequest,
  endpoint: string,
  authorization: string,
  timeoutMs = 10_000,
): Promise<RemoteProviderFetchOutcome> {
  const call = { headers: { authorization }, timeoutMs, request }
  return callErp(endpoint, call, readOutcome).catch(() => ({ outcome: 'network-error' }))
}

export function fetchFailureDetail(failure: Exclude<RemoteProviderFetchOutcome, { outcome: 'ok' }>): string {
  if (failure.outcome === 'http-error') return `HTTP ${failure.status}`
  return failure.outcome === 'network-error' ? 'network or timeout failure' : 'payload failed validation'
}

async function readOutcome(response: Response): Promise<RemoteProviderFetchOutcome> {
  if (!response.ok) return { outcome: 'http-error', status: response.status }
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of response.body ?? []) {
    length += chunk.length
    if (length > MAX_ANSWER_BYTES) return { outcome: 'network-error' }
    chunks.push(chunk)
  }
  const config = parseRemoteProviderConfig(JSON.parse(new TextDecoder().decode(Buffer.concat(chunks))))
  return config ? { outcome: 'ok', config } : { outcome: 'invalid-payload' }
}
