// Two habits of the layer that Electron lays over `fs`, for the rest of the running test.
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { basename, join } from 'node:path'
import { onTestFinished } from 'vitest'
import { isInsideArchive } from '../src/base/application-archive.ts'
import { temporaryFolder } from './files.ts'

/** Unless `process.noAsar` is set, a file named `*.asar` is a folder, here an empty one. */
export function reportArchivesAsFolders(): void {
  const { lstatSync, readdirSync } = fs
  const isArchive = (path: unknown) =>
    !Reflect.get(process, 'noAsar') &&
    String(path).endsWith('.asar') &&
    lstatSync(String(path), { throwIfNoEntry: false })?.isFile()
  replace(fs, 'lstatSync', (path, ...rest) =>
    Reflect.apply(lstatSync, fs, isArchive(path) ? [join(String(path), '..')] : [path, ...rest]),
  )
  replace(fs, 'readdirSync', (path, ...rest) =>
    isArchive(path) ? [] : Reflect.apply(readdirSync, fs, [path, ...rest]),
  )
}

/**
 * A file inside `app.asar` that is opened as a descriptor or a stream is copied out once, and the copy's path is
 * used from then on. The result sweeps the copies away, as the system does.
 */
export function openArchivedFilesAsCopies(): () => void {
  const folder = temporaryFolder()
  const copies = new Map<string, string>()
  function copyOf(path: string): string {
    const copy = copies.get(path) ?? join(folder, `${copies.size}-${basename(path)}`)
    if (!copies.has(path)) fs.copyFileSync(path, copy)
    copies.set(path, copy)
    return copy
  }
  for (const owner of [fs, fs.promises]) {
    const { open } = owner
    replace(owner, 'open', (path, ...rest) =>
      Reflect.apply(open, owner, [isInsideArchive(String(path)) ? copyOf(String(path)) : path, ...rest]),
    )
  }
  return () => {
    for (const copy of copies.values()) fs.rmSync(copy)
  }
}

function replace(owner: object, name: string, replacement: (...args: unknown[]) => unknown): void {
  const put = (value: unknown) => {
    Reflect.set(owner, name, value)
    syncBuiltinESMExports()
  }
  const original: unknown = Reflect.get(owner, name)
  put(replacement)
  onTestFinished(() => put(original))
}
