/*
 * Puts a folder at the front of `PATH` in an environment object that it changes in place, and
 * returns a function that undoes it. Entries are compared by a normalized identity but kept in
 * their original spelling. The undo restores the saved variables only while `PATH` is still as
 * installed; otherwise it removes just the folder.
 */
import { win32 } from 'node:path'
import { desktopError } from '../contracts/errors.ts'
import { once } from '../contracts/single-run.ts'

export function pathSeparator(platform: string): string {
  return platform === 'win32' ? ';' : ':'
}

export function prependToPath(directory: string, path: string | undefined, platform: string): string {
  const separator = pathSeparator(platform)
  // No escape exists: the folder would fall apart into two entries, the second of them relative.
  if (directory.includes(separator)) {
    throw desktopError(`a folder on PATH must not contain "${separator}": ${directory}`)
  }
  // An empty `PATH` gets no separator, as a trailing one would add an empty entry, which POSIX
  // shells read as the current folder.
  return path ? directory + separator + path : directory
}

/** Windows lets an entry of `PATH` stand in quotes. */
export function unquotePathEntry(entry: string): string {
  return entry.replace(/^"(.*)"$/s, '$1')
}

/** Puts the folder first on `PATH`, once, and takes the obsolete ones off. Returns the way back. */
export function installPathDirectory(
  environment: NodeJS.ProcessEnv,
  directory: string,
  platform: string,
  obsoleteDirectories: readonly string[] = [],
): () => void {
  const before = pathVariables(environment, platform)
  // On Windows several spellings can sit side by side in a plain object. The first with a value
  // supplies both the name and the content.
  const [name = 'PATH', inForce = ''] = before.find(([, value]) => value !== undefined) ?? []
  const remainder = withoutDirectories(inForce, [directory, ...obsoleteDirectories], platform)
  const installed = prependToPath(directory, remainder, platform)
  // Nothing was changed, so there is nothing to undo, and the folder stays after disposal.
  if (installed === inForce) return () => {}

  // With "Path" and "PATH" both present, only the chosen spelling may remain, or the old value
  // would live on beside the new one.
  for (const [spelling] of before) delete environment[spelling]
  environment[name] = installed

  return once(() => {
    const now = pathVariables(environment, platform)
    if (now.length === 1 && environment[name] === installed) {
      delete environment[name]
      Object.assign(environment, Object.fromEntries(before))
      return
    }
    // Someone has changed `PATH` since, and their change must survive.
    for (const [spelling, value] of now) {
      if (value !== undefined) environment[spelling] = withoutDirectories(value, [directory], platform)
    }
  })
}

function pathVariables(environment: NodeJS.ProcessEnv, platform: string) {
  return Object.entries(environment).filter(
    ([name]) => (platform === 'win32' ? name.toUpperCase() : name) === 'PATH',
  )
}

function withoutDirectories(path: string, directories: readonly string[], platform: string): string {
  const identify = platform === 'win32' ? windowsIdentity : (entry: string) => entry
  const unwanted = new Set(directories.map(identify))
  const separator = pathSeparator(platform)
  return path
    .split(separator)
    .filter((entry) => !unwanted.has(identify(entry)))
    .join(separator)
}

function windowsIdentity(entry: string): string {
  const unquoted = unquotePathEntry(entry)
  // An empty entry stays empty, because `normalize` would turn it into ".".
  const path = unquoted && win32.normalize(unquoted).toLowerCase()
  // A root keeps its backslash: "c:\" is the top of the drive, while "c:" means the current folder
  // on it.
  return path === win32.parse(path).root ? path : path.replace(/\\$/, '')
}
