import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Context } from '@tarnel-ai/korvel'
import { errorMessage } from '../../contracts/errors.ts'
import { answerBare, answerJson } from '../../plugin-kit/http/answers.ts'
import { readBody } from '../../plugin-kit/http/body.ts'
import { resolveProviderApiBaseUrl } from './fetch.ts'
import { failedSync, type ProviderSyncLog, type ProviderSyncResult, syncRemoteProviders } from './sync.ts'

const MAX_BODY_BYTES = 16_384

export type DesktopProviderSyncResponse = ProviderSyncResult

/** The page holds the user's token; with this request it has the Host fetch that user's providers. */
export async function handleDesktopProviderSyncRequest(
  request: IncomingMessage,
  response: ServerResponse,
  { ctx, providerApiBaseUrl }: { readonly ctx: Context; readonly providerApiBaseUrl?: string },
): Promise<void> {
  // As an argument, so that a percent sign in an address is not taken for a placeholder.
  const log: ProviderSyncLog = (level, message) => ctx.logger[level]('tovu-plugin-desktop: %s', message)
  const answer = (status: number, body: DesktopProviderSyncResponse) => answerJson(response, status, body)

  if (request.method !== 'POST') {
    log('warn', 'provider sync rejected: method not allowed')
    return answerBare(response, 405, 'method not allowed', { allow: 'POST', 'cache-control': 'no-store' })
  }
  await readBody(request, MAX_BODY_BYTES).catch(() => {}) // the body means nothing, whatever its size
  const authorization = request.headers.authorization?.trim() ?? ''
  if (!/^Bearer\s+\S+$/.test(authorization)) {
    log('warn', 'provider sync rejected: missing bearer authorization')
    return answer(401, failedSync('missing bearer authorization'))
  }

  log('info', 'provider sync triggered by the renderer')
  try {
    const apiBaseUrl = resolveProviderApiBaseUrl(providerApiBaseUrl)
    const result = await syncRemoteProviders(ctx, { apiBaseUrl, authorization, log })
    if (result.ok)
      log('info', `provider sync route: ok (v${result.version}, routes [${result.routes.join(', ')}])`)
    else log('warn', `provider sync route: failed (${result.error ?? 'unknown'})`)
    answer(result.ok ? 200 : 502, result)
  } catch (cause) {
    log('error', `provider sync route: failed (${errorMessage(cause)})`)
    answer(500, failedSync('provider sync unavailable'))
  }
}
