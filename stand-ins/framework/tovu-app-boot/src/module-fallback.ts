import { existsSync } from 'node:fs'
import { lstat, mkdir, readFile, realpath, rm, symlink } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import type { Profile } from './profiles.ts'

/** Counts the resolvers that serve the profiles' imports from an application archive. */
const RESOLVER_MARKER = Symbol.for('tovu-plugin-desktop.archive-module-resolver')

interface FallbackOptions {
  /** The manifest of the installation. */
  readonly installAnchor: string
  readonly home: string
  /** Needs nothing of its own: every profile lies below the shared folder. */
  readonly profile?: Profile
}

/** Links the installation's dependencies into `profiles/node_modules`, where every profile finds them. */
export async function healProfilesModuleFallback({ installAnchor, home }: FallbackOptions): Promise<void> {
  const resolvers: unknown = Reflect.get(globalThis, RESOLVER_MARKER)
  if (typeof resolvers === 'number' && resolvers > 0) return
  const manifest: { dependencies?: object } = JSON.parse(await readFile(installAnchor, 'utf8'))
  const links = Object.keys(manifest.dependencies ?? {}).map(async (name) => {
    const folders = (createRequire(installAnchor).resolve.paths(name) ?? []).map((path) => join(path, name))
    const target = folders.find((folder) => existsSync(folder))
    if (target) await ensureLink(join(home, 'profiles', 'node_modules', name), await realpath(target))
  })
  await Promise.all(links)
}

async function ensureLink(path: string, target: string): Promise<void> {
  const existing = await lstat(path).catch(() => undefined)
  if (existing) {
    if (!existing.isSymbolicLink() || (await realpath(path).catch(() => undefined)) === target) return
    await rm(path, { force: true })
  }
  await mkdir(dirname(path), { recursive: true })
  await symlink(target, path, 'junction').catch((cause: unknown) => {
    // Another process may be healing the same home.
    if (!existsSync(path)) throw cause
  })
}
