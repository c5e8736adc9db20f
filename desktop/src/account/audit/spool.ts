// Where audit records wait for the ERP, across starts. It lies in the home, so each user's stay their own.
import { randomInt } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { removeFile } from '../../base/patient-files.ts'
import { ensurePrivateDirectory, replaceFile } from '../../base/state-file.ts'
import { isRecord } from '../../contracts/records.ts'

export const SPOOL_DIR_NAME = 'agent-audit-spool'
export const SPOOL_MAX_FILES = 500
export const SPOOL_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000

export interface QueuedRecord {
  readonly record: object
  /** When the record was queued. */
  readonly spooledAt: number
}

export interface SpooledBatch {
  readonly name: string
  readonly batch: readonly QueuedRecord[]
}

export class AuditSpool {
  readonly #folder: string
  #lastStamp = 0
  readonly #writtenSincePrune = new Set<string>()
  /** The newest file, if `append` began it and nobody has read it since. */
  #growing: SpooledBatch | undefined

  constructor(homeDir: string) {
    this.#folder = join(homeDir, SPOOL_DIR_NAME)
  }

  /** The batch is on disk when this returns the name of its file. */
  write(batch: readonly QueuedRecord[]): string {
    ensurePrivateDirectory(this.#folder, () => new Error(`${this.#folder} is not a real directory`))
    // Names decide the order of sending, so two files of one millisecond must not share a stamp.
    this.#lastStamp = Math.max(Date.now(), this.#lastStamp + 1)
    const name = `${this.#lastStamp}-${randomInt(36 ** 6).toString(36)}.json`
    this.replace(name, batch)
    this.#writtenSincePrune.add(name)
    this.#growing = undefined
    return name
  }

  /** Like `write`, for records that come a few at a time: a file for each would push older ones out. */
  append(records: readonly QueuedRecord[], maxPerFile: number): void {
    const last = this.#growing
    if (!last || last.batch.length + records.length > maxPerFile) {
      this.#growing = { name: this.write(records), batch: records }
      return
    }
    const batch = [...last.batch, ...records]
    this.replace(last.name, batch)
    this.#growing = { name: last.name, batch }
  }

  /** Oldest first, one in memory at a time. A damaged file is skipped, so that it holds up no other. */
  async *batches(): AsyncGenerator<SpooledBatch> {
    for (const name of await this.#names()) {
      // Its reader may remove it, with whatever was added meanwhile.
      if (name === this.#growing?.name) this.#growing = undefined
      const batch = await readBatch(join(this.#folder, name)).catch(() => undefined)
      if (batch) yield { name, batch }
    }
  }

  replace(name: string, batch: readonly QueuedRecord[]): void {
    replaceFile(join(this.#folder, name), JSON.stringify(batch))
  }

  remove(name: string): Promise<void> {
    return removeFile(join(this.#folder, name))
  }

  /** After a write, brings the folder back within its limits of size and age, and says what that cost. */
  async prune(warn: (message: string) => void, signal?: AbortSignal): Promise<void> {
    const fresh = [...this.#writtenSincePrune]
    if (fresh.length === 0) return
    this.#writtenSincePrune.clear()
    const discard = (name: string, reason: string) =>
      this.remove(name).then(
        () => warn(`discarded the unsent ${name}: ${reason}`),
        () => {}, // the next pruning tries again
      )
    for (const name of (await this.#names()).slice(0, -SPOOL_MAX_FILES))
      await discard(name, 'the spool is full')
    const oldest = Date.now() - SPOOL_MAX_AGE_MS
    for await (const { name, batch } of this.batches()) {
      if (signal?.aborted) return
      // A new file gets its chance to be sent, however long its records sat in memory.
      if (!fresh.includes(name) && batch.some(({ spooledAt }) => spooledAt < oldest))
        await discard(name, 'it is too old')
    }
  }

  async #names(): Promise<string[]> {
    const names = await readdir(this.#folder).catch(() => [])
    return names.filter((name) => name.endsWith('.json')).sort()
  }
}

async function readBatch(path: string): Promise<QueuedRecord[] | undefined> {
  const batch: unknown = JSON.parse(await readFile(path, 'utf8'))
  return Array.isArray(batch) && batch.every(isQueuedRecord) ? batch : undefined
}

function isQueuedRecord(value: unknown): value is QueuedRecord {
  return isRecord(value) && isRecord(value.record) && typeof value.spooledAt === 'number'
}
