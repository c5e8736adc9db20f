import { MAX_REDIRECTS, redirectLocation } from '../../base/redirects.ts'

/** A redirect to another origin is the answer: following it would hand over the key and the prompt. */
export async function fetchWithinOrigin(request: typeof fetch, address: string, first: RequestInit) {
  let [url, init] = [address, first]
  for (let redirects = 0; ; redirects++) {
    const response = await request(url, { ...init, redirect: 'manual' })
    const location = redirectLocation(response)
    const target = location === null ? null : URL.parse(location, url)
    if (target?.origin !== new URL(address).origin || redirects === MAX_REDIRECTS) return response
    await response.body?.cancel()
    url = target.href
    // As in `fetch` itself, only 307 and 308 repeat a POST.
    if (response.status < 307) init = { ...init, method: 'GET', body: null }
  }
}
