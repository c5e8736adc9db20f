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

/** One-shot permissions of one kind, each to act on the target that the user was asked about. */
export class Previews<Target> {
  readonly #kind: string
  readonly #now: () => number
  /** The oldest first. */
  readonly #live = new Map<string, { readonly target: Target; readonly expiry: number }>()

  constructor(kind: string, now: () => number) {
    this.#kind = kind
    this.#now = now
  }

  issue(target: Target): IssuedPreview {
    const now = this.#now()
    for (const [id, { expiry }] of this.#live) {
      if (expiry <= now || this.#live.size >= MAX_PREVIEWS) this.#live.delete(id)
    }
    const previewId = opaqueId(this.#kind, 32)
    const expiry = now + PREVIEW_LIFETIME_MS
    this.#live.set(previewId, { target, expiry })
    return { previewId, expiresAt: new Date(expiry).toISOString() }
  }

  isWellFormed(previewId: string): boolean {
    return new RegExp(`^${this.#kind}_[\\w-]{43}$`).test(previewId)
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
