// The one way to call the ERP.

export type ErpRequest = (url: string, init: RequestInit) => Promise<Response>

export interface ErpCall extends Pick<RequestInit, 'method' | 'headers' | 'body'> {
  /** Covers the whole exchange, the reading of the answer included. */
  readonly timeoutMs: number
  readonly signal?: AbortSignal
  readonly request?: ErpRequest
}

export function withoutTrailingSlashes(root: string): string {
  return root.replace(/\/+$/, '')
}

/** Sends one request and gives what `read` makes of the answer. */
export async function callErp<T>(
  url: string,
  { timeoutMs, signal, request = fetch, ...init }: ErpCall,
  read: (response: Response) => T | Promise<T>,
): Promise<T> {
  const exchange = new AbortController()
  const deadline = setTimeout(() => exchange.abort(new Error(`no answer in ${timeoutMs} ms`)), timeoutMs)
  try {
    const response = await request(url, {
      ...init,
      // Following one would hand the password or the token to whoever the answer names.
      redirect: 'manual',
      signal: signal ? AbortSignal.any([signal, exchange.signal]) : exchange.signal,
    })
    return await read(response)
  } finally {
    clearTimeout(deadline)
    exchange.abort() // frees the connection of an answer that was left unread
  }
}
