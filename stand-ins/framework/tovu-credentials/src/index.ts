/*
 * Stores named secrets in one YAML file in the home folder and offers them as the `credentials`
 * service. Nothing is cached: each read parses the file again, and each change reads, alters and
 * rewrites it under a file lock.
 */
import { existsSync } from 'node:fs'
import { mkdir, readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type Context, Service } from '@tarnel-ai/korvel'
import { withFileLock, writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import v, { type Infer } from '@tarnel-ai/vettle'
import { parseDocument, stringify } from 'yaml'

declare module '@tarnel-ai/korvel' {
  interface Services {
    credentials: Credentials
  }
}

/** The name under which a secret is stored. */
export type CredentialRef = string & { readonly __brand: 'CredentialRef' }

/**
 * Checks the name before branding it: `API_KEY` passes, while `2nd` and `my-key` throw.
 */
export function credentialRef(name: string): CredentialRef {
  if (!/^[A-Za-z_]\w*$/.test(name)) throw new Error(`invalid credential reference ${JSON.stringify(name)}`)
  return name as CredentialRef
}

const Config = v.object({ tovuHome: v.string().optional() })
const Stored = v.dict(v.string())

export default class Credentials extends Service {
  static readonly Config = Config
  readonly #file: string

  constructor(ctx: Context, config: Infer<typeof Config>) {
    super(ctx, 'credentials')
    this.#file = join(homeOf(ctx, config.tovuHome), '.credentials.yaml')
  }

  /**
   * Takes no lock, relying on writers to replace the file atomically. An unknown name gives
   * undefined.
   */
  async get(reference: CredentialRef): Promise<string | undefined> {
    return (await this.#read()).get(reference)
  }

  set(reference: CredentialRef, value: string): Promise<void> {
    // `Map.set` returns the map, so this is true even for an equal value and the file is
    // rewritten.
    return this.#change((secrets) => Boolean(secrets.set(reference, value)))
  }

  unset(reference: CredentialRef): Promise<void> {
    // `Map.delete` returns false for an unknown name, which leaves the file untouched.
    return this.#change((secrets) => secrets.delete(reference))
  }

  async #read(): Promise<Map<string, string>> {
    const document = parseDocument(existsSync(this.#file) ? await readFile(this.#file, 'utf8') : '')
    // The parser's own message would quote the line, secret and all.
    if (document.errors.length > 0) throw new Error(`${this.#file} is not valid YAML`)
    return new Map(Object.entries(Stored(document.toJS())))
  }

  /** `change` says whether it changed anything. */
  async #change(change: (secrets: Map<string, string>) => boolean): Promise<void> {
    // The mode applies only to folders created here; an existing one keeps its own.
    await mkdir(dirname(this.#file), { recursive: true, mode: 0o700 })
    await withFileLock(this.#file, async () => {
      // Read inside the lock, or a change saved by another writer in between would be lost.
      const secrets = await this.#read()
      if (change(secrets)) await writeFileAtomic(this.#file, stringify(secrets), { mode: 0o600 })
    })
  }
}
