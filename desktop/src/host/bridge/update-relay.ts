// The Host asks the main process for the release manifest, since only that knows the system's proxy.
import type { RelayedRequest, RelayedResponse } from '../channel/methods.ts'

/** One byte more than a manifest may hold, so that its reader still sees that it was too large. */
const MAX_RELAYED_BYTES = 4097

const STATUSES_WITHOUT_BODY = [204, 205, 304]

export function toRelayedRequest({ signal: _, headers, ...rest }: RequestInit): RelayedRequest {
  return { ...rest, headers: [...new Headers(headers)] }
}

export async function toRelayedResponse(response: Response): Promise<RelayedResponse> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop cancels the rest of the download.
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    length += chunk.length
    if (length >= MAX_RELAYED_BYTES) break
  }
  const body = Buffer.concat(chunks, Math.min(length, MAX_RELAYED_BYTES)).toString('base64')
  return { status: response.status, headers: [...response.headers], body }
}

export function fromRelayedResponse({ status, headers, body }: RelayedResponse): Response {
  const bytes = STATUSES_WITHOUT_BODY.includes(status) ? null : Buffer.from(body, 'base64')
  return new Response(bytes, { status, headers })
}
