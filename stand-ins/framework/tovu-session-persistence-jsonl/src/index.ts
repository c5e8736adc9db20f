/*
 * Stores sessions as line-based logs on disk and restores them when the service starts. The first
 * event of a session creates its writer, unless `open` already did; the writer first rewrites the
 * log whole and then appends one encoded line per event. The writes of all sessions share one
 * promise chain, so they reach the disk in the order they were requested. Flushing and closing
 * wait for that same chain.
 */
import { createHash } from 'node:crypto'
import { appendFile, glob, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { type Context, Service } from '@tarnel-ai/korvel'
import { writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { SESSION_VERSION, type Session, type SessionEvent, type SessionId } from '@tarnel-ai/tovu-session'
import { sessionFormatLogFilename } from '@tarnel-ai/tovu-session-format'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import v, { type Infer } from '@tarnel-ai/vettle'
import { encodeLine, readLog, type SessionLog, ZSTD_SUFFIX } from './log-file.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    sessionPersistence: SessionPersistence
  }
}

const Config = v.object({
  root: v.string().optional(),
  compression: v.enum(['zstd', 'none']).default('zstd'),
})

export interface SessionWriter extends SessionLog {
  append(event: SessionEvent): void
  close(): Promise<void>
}

/** Keeps each session in `<root>/<project>/<id>/session.v3.jsonl`, compressed unless told otherwise. */
export default class SessionPersistence extends Service {
  static readonly Config = Config
  readonly #root: string
  readonly #suffix: string
  readonly #writers = new Map<string, SessionWriter>()
  #writes: Promise<unknown> = Promise.resolve()

  constructor(ctx: Context, config: Infer<typeof Config>) {
    super(ctx, 'sessionPersistence')
    this.#root = config.root ?? join(homeOf(ctx), 'sessions')
    this.#suffix = config.compression === 'zstd' ? ZSTD_SUFFIX : ''
    ctx.effect(() => () => this.flush(), 'pending session writes')
  }

  override async onStart(): Promise<void> {
    this.ctx.on('session/event', (session, event) => this.#record(session, event))
    this.ctx.on('session/disposed', ({ header }) => this.#writers.get(header.id)?.close())
    // Restoring emits `session/listed` and not `session/event`, so reading the logs back writes
    // nothing. A session that is already in memory is kept, and a folder that cannot be read is
    // skipped with a warning so that the others still load.
    await this.ctx.inject(['sessions'], async ({ sessions }) => {
      for (const folder of await this.#folders('*')) {
        await readLog(folder).then(
          ({ header, events }) => sessions.get(header.id) ?? sessions.restore(header, events),
          (cause: unknown) => this.ctx.logger.warn(`skipped the session in ${folder}: ${String(cause)}`),
        )
      }
    })
  }

  /** Opens a stored session for writing. A log of an older format stays as it is, beside the new one. */
  async open(id: SessionId): Promise<SessionWriter> {
    // The id becomes part of a glob pattern. `SessionId` admits only word characters and hyphens,
    // so it matches literally.
    const [folder] = await this.#folders(id)
    if (!folder) throw new Error(`session ${id} is not stored`)
    return this.#startWriter(await readLog(folder), folder)
  }

  /** Resolves when everything appended so far has been written. */
  async flush(): Promise<void> {
    await this.#writes
  }

  #record(session: Session, event: SessionEvent): void {
    const { header } = session
    // `seq` is the event's index in the session, so an event with `seq` 2 leaves events 0 and 1
    // here. The event itself is left out because `append` below stores it; with it in the slice, a
    // new writer would store it twice.
    const earlier = { header, events: session.events.slice(0, event.seq) }
    const writer =
      this.#writers.get(header.id) ??
      this.#startWriter(earlier, join(this.#root, projectOf(header.cwd), header.id))
    writer.append(event)
  }

  /** Begins by writing the log whole, which also drops a line that a crash cut short. */
  #startWriter({ header, events }: SessionLog, folder: string): SessionWriter {
    if (this.#writers.has(header.id)) throw new Error(`session ${header.id} is already open for writing`)
    const plain = join(folder, sessionFormatLogFilename(SESSION_VERSION))
    const path = plain + this.#suffix
    // Queued before the writer is handed out, so the full write comes ahead of every append to the
    // same path.
    this.#enqueue(async () => {
      const lines = [header, ...events].map((record) => encodeLine(path, record))
      await writeFileAtomic(path, Buffer.concat(lines), { mode: 0o600, dirMode: 0o700 })
      // Removes the same version's log in the other compression, so that one current log remains.
      // This runs after the new file is in place: a crash in between leaves both files, not
      // neither.
      await rm(path === plain ? plain + ZSTD_SUFFIX : plain, { force: true })
    })
    const writer: SessionWriter = {
      header,
      events,
      append: (event) => this.#enqueue(() => appendFile(path, encodeLine(path, event))),
      close: async () => {
        // The entry goes at once, before the flush. An event that arrives meanwhile starts a new
        // writer, whose full write queues behind the pending appends.
        this.#writers.delete(header.id)
        await this.flush()
      },
    }
    this.#writers.set(header.id, writer)
    return writer
  }

  #enqueue(write: () => Promise<void>): void {
    const report = (cause: unknown) => this.ctx.logger.error('failed to store a session:', cause)
    // Catching after each write keeps the chain resolved, so one failure does not block later
    // writes. It also means that `flush` and `close` resolve after a failed write, which shows
    // only in the logger.
    this.#writes = this.#writes.then(write).catch(report)
  }

  async #folders(id: string): Promise<string[]> {
    const folders: string[] = []
    for await (const folder of glob(`*/${id}`, { cwd: this.#root })) folders.push(join(this.#root, folder))
    return folders
  }
}

function projectOf(cwd: string | undefined): string {
  if (cwd === undefined) return '_no-cwd'
  // The base name keeps the folder readable and the hash keeps equal names apart: `/a/my-app` and
  // `/b/my-app` both start with `my_app-` but end in different digits.
  return `${basename(cwd).replace(/\W/g, '_')}-${createHash('sha256').update(cwd).digest('hex').slice(0, 12)}`
}
