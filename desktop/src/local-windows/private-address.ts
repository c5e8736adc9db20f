// A local page has no bridge: its state comes in its address, and it answers by navigating to a private scheme.

export interface PrivateAddress {
  readonly action: string
  readonly query: URLSearchParams
}

export function encodePageState(state: object): string {
  return Buffer.from(JSON.stringify(state)).toString('base64url')
}

/** Reads `scheme//action?query`. An address with any further part is no answer. */
export function parsePrivateAddress(address: string, scheme: `${string}:`): PrivateAddress | undefined {
  const url = URL.parse(address)
  if (url?.protocol !== scheme) return undefined
  if (url.username || url.password || url.port || url.pathname || url.hash) return undefined
  return { action: url.hostname, query: url.searchParams }
}

export function hasOnlyKeys(query: URLSearchParams, keys: readonly string[]): boolean {
  return [...query.keys()].every((key) => keys.includes(key))
}

/** The values of these keys when the query holds each once and nothing else; otherwise none at all. */
export function exactParameters(query: URLSearchParams, ...keys: string[]): string[] {
  if (query.size !== keys.length || !keys.every((key) => query.has(key))) return []
  return keys.flatMap((key) => query.getAll(key))
}
