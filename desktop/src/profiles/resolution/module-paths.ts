// Where a module lies, with links followed. Nothing inside the archive is ever looked up: its paths are
// stable as they are, and one lookup per archived module makes the Host slow to boot on Windows.
import { realpathSync } from 'node:fs'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { isArchivePath } from '../../base/application-archive.ts'
import { isLexicallyWithin, stepsBelow } from '../../base/containment.ts'
import { attempt } from '../../contracts/attempt.ts'
import type { ProfileResolverRegistration } from './resolver-state.ts'

/** The path that a `file:` URL names; nothing for any other text. */
export function filePathOf(url: string): string | undefined {
  return attempt(() => fileURLToPath(url))
}

export function canonicalPath(registration: ProfileResolverRegistration, path: string): string {
  if (isArchivePath(path)) return path
  const canonical = registration.canonicalPaths.get(path) ?? attempt(() => realpathSync.native(path))
  // A failure is not remembered: the file may be generated, or the link mended, later in this process.
  if (canonical) registration.canonicalPaths.set(path, canonical)
  return canonical ?? path
}

export function canonicalModuleKey(registration: ProfileResolverRegistration, url: string): string {
  const cached = registration.canonicalModuleKeys.get(url)
  if (cached) return cached
  const path = filePathOf(url)
  if (!path) return url
  const { search, hash } = new URL(url)
  const key = pathToFileURL(canonicalPath(registration, path)).href + search + hash
  if (registration.canonicalPaths.has(path)) registration.canonicalModuleKeys.set(url, key)
  return key
}

export function isWithin(registration: ProfileResolverRegistration, folder: string, path: string): boolean {
  return (
    isLexicallyWithin(folder, path) ||
    isLexicallyWithin(canonicalPath(registration, folder), canonicalPath(registration, path))
  )
}

/** Whether the path is the folder itself or lies directly in it. */
export function isAtTopOf(folder: string, path: string): boolean {
  const steps = stepsBelow(folder, path)
  return steps !== undefined && steps.length <= 1
}
