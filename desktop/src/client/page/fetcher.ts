/** The page's `fetch`, or whatever stands in its place. */
export type Fetcher = (path: string, init: RequestInit) => Promise<Response>
