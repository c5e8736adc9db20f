/*
 * Lets the page browse the Host's folders. The same `list` function serves Host plugins through
 * the `directoryPicker` service and the page through the `directories.list` remote method.
 */
import { readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-client-connection'
import v from '@tarnel-ai/vettle'
import type { DirectoryListing } from './wire.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    directoryPicker: { capability(): { kind: 'browse'; list(path: string): Promise<DirectoryListing> } }
  }
}

async function list(folder: string): Promise<DirectoryListing> {
  const path = resolve(folder)
  // Symbolic links don't count as directories here, so a link to a folder is left out, as are
  // dotted names.
  const directories = (await readdir(path, { withFileTypes: true }))
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => ({ name, path: join(path, name) }))
    .sort((a, b) => a.name.localeCompare(b.name))
  // The top folder is its own `dirname`: `/home` has the parent `/`, and `/` has null.
  return { path, parent: dirname(path) === path ? null : dirname(path), directories }
}

export const inject = ['connection']

export function apply(ctx: Context): void {
  ctx.provide('directoryPicker', { capability: () => ({ kind: 'browse', list }) })
  ctx.effect(() =>
    ctx.connection.handle('directories.list', v.object({ path: v.string() }), ({ path }) => list(path)),
  )
}
