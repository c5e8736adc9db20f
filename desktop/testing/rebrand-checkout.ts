// The generators write into the checkout that holds them, so a test runs them in a copy of its branded parts.
import { cpSync, globSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { WORKSPACE_ROOT } from '../scripts/package-root.ts'
import { sha256 } from '../src/base/sha256.ts'
import { temporaryFolder, writeFiles } from './files.ts'
import { runScript } from './run-script.ts'

const COPIED = [
  'metadata',
  'desktop/{package.json,build}',
  'desktop/scripts/{branding,command.ts,package-root.ts}',
  'desktop/src/{base,contracts,client/brand}',
]
const GENERATED = [
  'desktop/build/*',
  'desktop/package.json',
  'desktop/src/client/brand/mark.png',
  'desktop/src/{base/identity,contracts/branding}.ts',
]

export function rebrandCheckout(files: Record<string, string | Uint8Array> = {}) {
  const root = temporaryFolder()
  for (const name of globSync(COPIED, { cwd: WORKSPACE_ROOT })) {
    cpSync(join(WORKSPACE_ROOT, name), join(root, name), { recursive: true })
  }
  symlinkSync(join(WORKSPACE_ROOT, 'node_modules'), join(root, 'node_modules'), 'junction')
  writeFiles(root, files)
  const read = (name: string) => readFileSync(join(root, name))
  return {
    root,
    read,
    run: (command: string, args?: readonly string[], env?: NodeJS.ProcessEnv) =>
      runScript(join(root, 'desktop/scripts/branding', `${command}.ts`), args, { env, cwd: root }),
    /** Of every file that a generator may write. */
    digests: () =>
      Object.fromEntries(globSync(GENERATED, { cwd: root }).map((name) => [name, sha256(read(name))])),
  }
}
