import { isRecord } from '../../contracts/records.ts'

/** The record in the address's `state`, or nothing when it is missing, too long or unreadable. */
export function readPageState(
  maxLength = Number.POSITIVE_INFINITY,
  search = location.search,
): Record<string, unknown> | undefined {
  const encoded = new URLSearchParams(search).get('state')
  if (encoded === null || encoded.length > maxLength) return undefined
  try {
    const binary = atob(encoded.replaceAll('-', '+').replaceAll('_', '/'))
    const state: unknown = JSON.parse(
      new TextDecoder().decode(Uint8Array.from(binary, (byte) => byte.charCodeAt(0))),
    )
    return isRecord(state) ? state : undefined
  } catch {
    return undefined
  }
}
