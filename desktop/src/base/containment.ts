// Whether a path lies in a folder, by its spelling alone: no link is followed.
import { isAbsolute, relative, sep } from 'node:path'

/** The names that lead from the folder to the path: none for the folder itself, nothing for a path outside it. */
export function stepsBelow(folder: string, path: string): string[] | undefined {
  const way = relative(folder, path)
  const steps = way === '' ? [] : way.split(sep)
  return isAbsolute(way) || steps[0] === '..' ? undefined : steps
}

/** The folder itself counts. */
export function isLexicallyWithin(folder: string, path: string): boolean {
  return stepsBelow(folder, path) !== undefined
}

/** The folder itself does not count. */
export function liesBelow(folder: string, path: string): boolean {
  return Boolean(stepsBelow(folder, path)?.length)
}
