import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { removeTree } from '../base/remove-tree.ts'
import { desktopError } from '../contracts/errors.ts'
import { isRecord } from '../contracts/records.ts'

export function check(condition: unknown, failure: string): asserts condition {
  if (!condition) throw desktopError(`packaged runtime smoke ${failure}`)
}

export function hasSegment(path: string, name: string): boolean {
  return path.split(/[/\\]/).includes(name)
}

/** One export of a module that was loaded without types. */
export function member(module: unknown, name: string): unknown {
  return isRecord(module) ? module[name] : undefined
}

/** Runs a check in a temporary folder that holds the files, and removes it whatever the outcome. */
export async function withFixture(
  prefix: string,
  files: Readonly<Record<string, string>>,
  body: (root: string) => Promise<void>,
): Promise<void> {
  const root = realpathSync(mkdtempSync(join(tmpdir(), prefix)))
  try {
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(dirname(join(root, name)), { recursive: true })
      writeFileSync(join(root, name), content)
    }
    await body(root)
  } finally {
    removeTree(root)
  }
}
