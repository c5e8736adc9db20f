// Gets audit records to the ERP in order. A record leaves the queue only once the ERP or the spool has it, or the ERP
// finds it too large by itself.
import { attempt } from '../../contracts/attempt.ts'
import { shareInFlight } from '../../contracts/single-run.ts'
import { callErp, withoutTrailingSlashes } from '../erp-request.ts'
import { AuditSpool, type QueuedRecord } from './spool.ts'
import { isWebPage } from './web-page.ts'

export const MAX_BATCH = 200
export const MAX_QUEUED = 2000

const UPLOAD_TIMEOUT_MS = 30_000
/** A stopping Host is terminated after three seconds, and other plugins have yet to be disposed. */
const FINAL_UPLOADS_MS = 1500

export interface AuditOutboxOptions {
  readonly homeDir: string
  /** Empty when there is no ERP. */
  readonly apiBaseUrl: string
  /** In the order of trying. None while nobody is signed in. */
  tokens(): readonly string[]
  warn(message: string): void
}

/** A file of the spool or the front of the queue, while it is on its way to the ERP. */
interface Upload {
  /** What the ERP has not accepted yet. */
  batch: readonly QueuedRecord[]
  /** The file that holds the batch. Without one, the queue does. */
  spooledAs?: string
}

type Answer = 'accepted' | 'too-large' | 'refused'

export class AuditOutbox {
  readonly #options: AuditOutboxOptions
  readonly #spool: AuditSpool
  readonly #queue: QueuedRecord[] = []
  readonly #uploads = new AbortController()
  readonly #closing = new AbortController()
  #upload: Upload | undefined
  #stopping = false
  #knownTokens: readonly string[]
  #acceptedToken: string | undefined
  #refusalLogged = false

  constructor(options: AuditOutboxOptions) {
    this.#options = options
    this.#knownTokens = options.tokens()
    this.#spool = new AuditSpool(options.homeDir)
  }

  add(record: object): void {
    this.#queue.push({ record, spooledAt: Date.now() })
    // A microtask later, so that a burst of records costs one write.
    if (this.#stopping) queueMicrotask(() => this.#spoolQueue())
  }

  /** Never fails. A call during a flush joins it. */
  readonly flush = shareInFlight(async () => {
    await this.#send().catch((cause: unknown) => this.#options.warn(`flush failed: ${cause}`))
    if (this.#queue.length > MAX_QUEUED) this.#spoolQueue()
    // Pruning gives way to closing, which has little time for its uploads.
    const { signal } = this.#closing
    if (!signal.aborted) await this.#spool.prune(this.#options.warn, signal)
  })

  /** The queue is on disk when this returns, and every later record follows it there. */
  prepareForStop(): void {
    this.#stopping = true
    this.#spoolQueue()
  }

  /** Spools everything, and then sends what it can in the time left. */
  async close(): Promise<void> {
    this.prepareForStop()
    this.#closing.abort()
    const deadline = setTimeout(() => this.#uploads.abort(), FINAL_UPLOADS_MS)
    await this.flush()
    // That may have joined a flush which had listed the spool before the queue was in it.
    if (!this.#uploads.signal.aborted) await this.flush()
    clearTimeout(deadline)
    // Last, because reading a full spool may outlast the process.
    await this.#spool.prune(this.#options.warn)
  }

  /** The spool first, then the queue. The first refusal ends it. */
  async #send(): Promise<void> {
    if (!this.#options.apiBaseUrl || this.#tokens().length === 0) return
    const wasStopping = this.#stopping
    for await (const { name, batch } of this.#spool.batches()) {
      if (!(await this.#deliver({ batch, spooledAs: name }))) return
    }
    // A stop puts older records in the spool, which the queue must not overtake.
    while (this.#queue.length > 0 && this.#stopping === wasStopping) {
      if (!(await this.#sendFront())) return
    }
  }

  async #sendFront(): Promise<boolean> {
    const upload: Upload = { batch: this.#queue.slice(0, MAX_BATCH) }
    this.#upload = upload
    const accepted = await this.#deliver(upload)
    this.#upload = undefined
    if (!accepted && !upload.spooledAs)
      this.#spoolFront(upload.batch.length, (batch) => this.#spool.write(batch))
    return accepted
  }

  /** Sends so many records of the upload, in halves if the ERP finds them too large. False once one is refused. */
  async #deliver(upload: Upload, count = upload.batch.length): Promise<boolean> {
    const answer = await this.#offer(upload.batch.slice(0, count))
    if (answer === 'refused') return false
    if (answer === 'too-large' && count > 1) {
      const half = Math.ceil(count / 2)
      return (await this.#deliver(upload, half)) && this.#deliver(upload, count - half)
    }
    if (answer === 'too-large') this.#options.warn('discarded a record that is too large for the ERP')
    await this.#forget(upload, count)
    return true
  }

  /** At once, so that nothing is sent twice if the rest is refused or the process ends. */
  async #forget(upload: Upload, count: number): Promise<void> {
    const { spooledAs } = upload
    const rest = upload.batch.slice(count)
    upload.batch = rest
    if (!spooledAs) this.#queue.splice(0, count)
    else if (rest.length === 0) await this.#spool.remove(spooledAs)
    // A full disk refuses this, and still lets the file be removed when the rest has been sent.
    else attempt(() => this.#spool.replace(spooledAs, rest))
  }

  #tokens(): readonly string[] {
    const offered = this.#options.tokens()
    // A stop may be a change of user, and a token that is new by then the next user's.
    if (!this.#stopping) this.#knownTokens = offered
    const tokens = offered.filter((token) => this.#knownTokens.includes(token))
    return [...new Set([...tokens.filter((token) => token === this.#acceptedToken), ...tokens])]
  }

  /** Never fails. Only a token that is turned down lets the next one have a try. */
  async #offer(batch: readonly QueuedRecord[]): Promise<Answer> {
    let refusal: string | undefined
    try {
      for (const token of this.#tokens()) {
        const { ok, status, isPage } = await this.#post(batch, token)
        if (ok && !isPage) {
          this.#acceptedToken = token
          this.#refusalLogged = false
          return 'accepted'
        }
        if (status === 413) return 'too-large'
        refusal = isPage ? 'a web page came instead of an answer' : `HTTP ${status}`
        if (status !== 401) break
      }
    } catch (cause) {
      this.#options.warn(`upload failed: ${cause}`)
    }
    if (refusal && !this.#refusalLogged) {
      this.#refusalLogged = true
      this.#options.warn(`upload refused: ${refusal}`)
    }
    return 'refused'
  }

  #post(batch: readonly QueuedRecord[], token: string) {
    return callErp(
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
      async (response) => {
        const { ok, status } = response
        return { ok, status, isPage: ok && (await isWebPage(response)) }
      },
    )
  }

  #spoolQueue(): void {
    const upload = this.#upload
    if (upload && upload.batch.length > 0 && !upload.spooledAs) {
      // In a file of its own, which goes again should the ERP still accept it.
      this.#spoolFront(upload.batch.length, (batch) => {
        upload.spooledAs = this.#spool.write(batch)
      })
      if (!upload.spooledAs) return
    }
    while (this.#queue.length > 0) {
      if (!this.#spoolFront(MAX_BATCH, (batch) => this.#spool.append(batch, MAX_BATCH))) return
    }
  }

  #spoolFront(count: number, write: (batch: QueuedRecord[]) => void): boolean {
    try {
      write(this.#queue.slice(0, count))
      this.#queue.splice(0, count)
      return true
    } catch (cause) {
      this.#options.warn(`spool write failed: ${cause}`)
      return false
    }
  }
}
