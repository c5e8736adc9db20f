/*
 * Keeps the settings in one YAML or JSON file and supplies the read and write steps that the base
 * settings service calls in turn. Both steps go through one parser, which rejects a broken
 * document. A write reads the file again under a lock, edits only the nodes that differ and
 * replaces the file atomically. A folder watcher reloads after changes made from outside.
 */
import { watch } from 'node:fs'
import { mkdir, readFile, realpath } from 'node:fs/promises'
import { basename, dirname, extname, resolve } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { Context } from '@tarnel-ai/korvel'
import { withFileLock, writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { isSection, type Section, SettingsService } from '@tarnel-ai/tovu-settings'
import v, { type Infer } from '@tarnel-ai/vettle'
import { type Document, isMap, parseDocument } from 'yaml'

/** `path` is taken relative to the home. */
export const Config = v.object({ tovuHome: v.string().optional(), path: v.string().optional() })
export type Config = Infer<typeof Config>

export interface SettingsFileSpec {
  readonly file: string
  readonly format: 'yaml' | 'json'
}

/** An editor saves in several steps, and the file may be empty between them. */
const SETTLE_MS = 50

export function resolveSpec(config: Config): SettingsFileSpec {
  // An absolute `path` wins over the home, as `resolve` works from the right. Any extension other
  // than `.json`, in either case, means YAML.
  const file = resolve(resolveTovuHome(config.tovuHome), config.path ?? 'settings.yaml')
  return { file, format: extname(file).toLowerCase() === '.json' ? 'json' : 'yaml' }
}

/** The home of a running Host: a launcher names it to the settings row, and the other stores follow. */
export function homeOf(ctx: Context, explicit?: string): string {
  const settings = ctx.get('settings')
  // An explicit home comes first, then that of a running `SettingsFile`; with another settings
  // service, or none, the choice is left to `resolveTovuHome`.
  return resolveTovuHome(explicit ?? (settings instanceof SettingsFile ? settings.home : undefined))
}

export default class SettingsFile extends SettingsService {
  static readonly Config = Config
  readonly home: string
  readonly spec: SettingsFileSpec

  constructor(ctx: Context, config: Config) {
    super(ctx)
    this.home = resolveTovuHome(config.tovuHome)
    this.spec = resolveSpec(config)
  }

  override async onStart(): Promise<void> {
    await mkdir(dirname(this.spec.file), { recursive: true, mode: 0o700 })
    const folder = await realpath(dirname(this.spec.file))
    // The folder has to exist before it can be watched. Watching starts ahead of the first read in
    // `super.onStart`, so an edit made in between still causes a reload.
    this.ctx.effect(() => this.#watch(folder), 'settings file watcher')
    await super.onStart()
  }

  protected override async read(): Promise<Section> {
    return (await this.#parse()).toJS() ?? {}
  }

  protected override write(ns: string, change: (stored: unknown) => Section): Promise<Section> {
    const { file, format } = this.spec
    return withFileLock(file, async () => {
      // Read again inside the lock, not taken from memory, so that what another lock holder has
      // just written is kept. `change` throws to refuse a value, which happens before the file is
      // touched.
      const document = await this.#parse()
      const stored: unknown = document.toJS()?.[ns]
      edit(document, [ns], stored, change(stored))
      const text = format === 'json' ? `${JSON.stringify(document, null, 2)}\n` : document.toString()
      await writeFileAtomic(file, text, { mode: 0o600, dirMode: 0o700 })
      return document.toJS()
    })
  }

  /** JSON is a subset of YAML, so one parser reads both formats. */
  async #parse(): Promise<Document> {
    const text = await readFile(this.spec.file, 'utf8').catch((cause: unknown) => {
      // A missing file counts as an empty document; any other read error is passed on.
      if (isSection(cause) && cause.code === 'ENOENT') return ''
      throw cause
    })
    const document: Document = parseDocument(text)
    const invalid = (reason: string) => new Error(`invalid settings document at ${this.spec.file}: ${reason}`)
    if (document.errors[0]) throw invalid(document.errors[0].message)
    // An empty file, or one with only comments, parses to null. It gets an empty map so that
    // `edit` has something to set keys in.
    if (document.toJS() === null) document.contents = document.createNode({})
    if (!isMap(document.contents)) throw invalid('it must hold a map')
    return document
  }

  /** Watches the folder, because an atomic write replaces the file. */
  #watch(folder: string): () => void {
    const warn = (cause: unknown) => this.ctx.logger.warn(`keeping the current settings: ${String(cause)}`)
    let timer: NodeJS.Timeout | undefined
    const watcher = watch(folder, { persistent: false }, (_, name) => {
      // The platform may give no name, and then the event is taken as possibly concerning this
      // file.
      if (name !== null && name !== basename(this.spec.file)) return
      clearTimeout(timer)
      // Each event restarts the wait: events at 0 and 30 ms give one reload at about 80 ms. The
      // service's own writes arrive here too, but namespaces with an equal stored value are
      // skipped on reload.
      timer = setTimeout(() => this.reload().catch(warn), SETTLE_MS)
    }).on('error', warn)
    return () => {
      clearTimeout(timer)
      watcher.close()
    }
  }
}

/** Touches only what differs, so that the user's comments and layout stay. */
function edit(document: Document, path: string[], before: unknown, after: unknown): void {
  if (isDeepStrictEqual(before, after)) return
  if (after === undefined) document.deleteIn(path)
  else if (isSection(before) && isSection(after) && isMap(document.getIn(path))) {
    // Going over the keys of both sides also finds removed ones, whose `after` is undefined and
    // which are then deleted. From `{ a: 1, b: 2 }` to `{ a: 1, c: 3 }`, `a` is left alone, `b`
    // deleted and `c` set.
    for (const key of Object.keys({ ...before, ...after }))
      edit(document, [...path, key], before[key], after[key])
  } else document.setIn(path, typeof after === 'object' ? document.createNode(after) : after)
}
