import { randomBytes } from 'node:crypto'

const PREVIEW_LIFETIME_MS = 5 * 60_000
const MAX_PREVIEWS = 256

export interface IssuedPreview {
  readonly previewId: string
  readonly expiresAt: string
}

/** What a page gets in place of a name or a path. */
export function opaqueId(kind: string, bytes: number): string {
  return `${kind}_${randomBytes(bytes).toString('base64url')}`
}

export function isPreviewId(kind: string, previewId: string): boolean {
  return new RegExp(`^${kind}_[\\w-]{43}$`).test(previewId)
}

/** One-shot permissions, each to act on the target that the user was asked about. */
export class Previews<Target> {
  readonly #now: () => number
  /** The oldest first. */
  readonly #live = new Map<string, { readonly target: Target; readonly expiry: number }>()

  constructor(now: () => number) {
    this.#now = now
  }

  issue(kind: string, target: Target): IssuedPreview {
    const now = this.#now()
    for (const [id, { expiry }] of this.#live) {
      if (expiry <= now || this.#live.size >= MAX_PREVIEWS) this.#live.delete(id)
    }
    const previewId = opaqueId(kind, 32)
    const expiry = now + PREVIEW_LIFETIME_MS
    this.#live.set(previewId, { target, expiry })
    return { previewId, expiresAt: new Date(expiry).toISOString() }
  }

  /** The target, unless the preview was never issued, is used up or has expired. */
  consume(previewId: string): Target | undefined {
    const preview = this.#live.get(previewId)
    this.#live.delete(previewId)
    return preview && preview.expiry > this.#now() ? preview.target : undefined
  }

  clear(): void {
    this.#live.clear()
  }
}
