import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { TestContext } from 'vitest'

function findProgram(name: string): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter)
  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path))
}

/** The path of a program that a test needs. Without it the test is skipped, except in CI, where it fails. */
export function requireProgram(name: string, context: Pick<TestContext, 'skip'>): string {
  const path = findProgram(name)
  if (path) return path
  if (process.env.CI) throw new Error(`${name} is not installed`)
  return context.skip(`${name} is not installed`)
}
