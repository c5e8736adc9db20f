// Gets audit records to the ERP in order. A record leaves the queue only once the ERP or the spool has it.
import { shareInFlight } from '../../contracts/single-run.ts'
import { callErp, withoutTrailingSlashes } from '../erp-request.ts'
import { AuditSpool, type QueuedRecord } from './spool.ts'

export const MAX_BATCH = 200
export const MAX_QUEUED = 2000

const UPLOAD_TIMEOUT_MS = 30_000
/** A stopping Host is terminated after three seconds, and the spool has to be written before that. */
const FINAL_UPLOADS_MS = 1500

export interface AuditOutboxOptions {
  readonly homeDir: string
  /** Empty when there is no ERP. */
  readonly apiBaseUrl: string
  /** Nothing while nobody is signed in. */
  token(): string | undefined
  warn(message: string): void
}

export class AuditOutbox {
  readonly #options: AuditOutboxOptions
  readonly #spool: AuditSpool
  readonly #queue: QueuedRecord[] = []
  readonly #uploads = new AbortController()
  readonly #closing = new AbortController()

  constructor(options: AuditOutboxOptions) {
    this.#options = options
    this.#spool = new AuditSpool(options.homeDir)
  }

  add(record: object): void {
    this.#queue.push({ record, spooledAt: Date.now() })
  }

  /** Never fails. A call during a flush joins it. */
  readonly flush = shareInFlight(async () => {
    await this.#send().catch((cause: unknown) => this.#options.warn(`flush failed: ${cause}`))
    if (this.#queue.length > MAX_QUEUED) this.#spoolQueue(MAX_BATCH)
    // Pruning gives way to closing, which waits for this flush with records that are not yet on disk.
    const { signal } = this.#closing
    if (!signal.aborted) await this.#spool.prune(this.#options.warn, signal)
  })

  /** Sends what it can in the time left, and spools the rest. */
  async close(): Promise<void> {
    this.#closing.abort()
    const deadline = setTimeout(() => this.#uploads.abort(), FINAL_UPLOADS_MS)
    await this.flush()
    clearTimeout(deadline)
    this.#spoolQueue(this.#queue.length)
    // Last, because reading a full spool may outlast the process.
    await this.#spool.prune(this.#options.warn)
  }

  /** The spool first, then the queue. The first refusal ends it. */
  async #send(): Promise<void> {
    const token = this.#options.token()
    if (!this.#options.apiBaseUrl || !token) return
    for await (const { name, batch } of this.#spool.batches()) {
      if (!(await this.#post(batch, token))) return
      await this.#spool.remove(name)
    }
    while (this.#queue.length > 0) {
      const batch = this.#queue.slice(0, MAX_BATCH)
      if (!(await this.#post(batch, token))) return void this.#spoolFront(batch.length)
      this.#queue.splice(0, batch.length)
    }
  }

  async #post(batch: readonly QueuedRecord[], token: string): Promise<boolean> {
    try {
      return await callErp(
        `${withoutTrailingSlashes(this.#options.apiBaseUrl)}/audit/agent/v1/events`,
        {
          method: 'POST',
          headers: {
            'Content-Type': 'application/json',
            Authorization: `Bearer ${token}`,
            'X-Client-Version': 'dev',
          },
          body: JSON.stringify({ records: batch.map(({ record }) => record) }),
          timeoutMs: UPLOAD_TIMEOUT_MS,
          signal: this.#uploads.signal,
        },
        (response) => response.ok,
      )
    } catch (cause) {
      this.#options.warn(`upload failed: ${cause}`)
      return false
    }
  }

  #spoolQueue(recordsPerFile: number): void {
    while (this.#queue.length > 0) {
      if (!this.#spoolFront(recordsPerFile)) return
    }
  }

  #spoolFront(count: number): boolean {
    try {
      this.#spool.write(this.#queue.slice(0, count))
      this.#queue.splice(0, count)
      return true
    } catch (cause) {
      this.#options.warn(`spool write failed: ${cause}`)
      return false
    }
  }
}
