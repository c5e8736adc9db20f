// For requests that follow redirects by hand, to check each address before anything is sent there.

export const MAX_REDIRECTS = 20

const REDIRECT_STATUSES = [301, 302, 303, 307, 308]

/** Null for an answer that is no redirect. */
export function redirectLocation({ status, headers }: Response): string | null {
  return REDIRECT_STATUSES.includes(status) ? headers.get('location') : null
}
