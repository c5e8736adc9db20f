/*
 * Runs the planner and the installer against real temporary folders and checks what ends up on
 * disk. One small plan is installed repeatedly: a matching generation must be reused, a tampered
 * one must be left alone and get a sibling, and a failed publish must leave no trace.
 */
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { sha256 } from '../../base/sha256.ts'
import { installRuntimeGeneration, runtimeGenerationPlan } from './generation.ts'

const TOOL = { relativePath: 'bin/tool', contents: 'run\n', mode: 0o700 }
/**
 * The folders are given out of order, while the JSON hashed below lists `bin` first, so the
 * sorting is covered too.
 */
const PLAN = runtimeGenerationPlan('pnpm', 'linux', ['private', 'bin'], [TOOL])

test('publishes a private generation that is named after its content and describes itself', () => {
  const stateDir = join(temporaryFolder(), 'state')
  const { root } = installRuntimeGeneration(stateDir, PLAN)

  // Spelled out by hand, since key order and spacing are part of the hash: a changed serialization
  // gives the same plan another name and ends its reuse. The mode 0o700 appears as decimal 448.
  const contentHash = sha256(
    '{"schemaVersion":1,"kind":"pnpm","platform":"linux","directories":["bin","private"],"files":[{"path":"bin/tool","contents":"run\\n","mode":448}]}',
  )
  expect(basename(root)).toMatch(new RegExp(`^${contentHash}-`))
  expect(JSON.parse(readFileSync(join(root, '.generation.json'), 'utf8'))).toEqual({
    schemaVersion: 1,
    kind: 'pnpm',
    platform: 'linux',
    contentHash,
    files: [{ path: 'bin/tool', sha256: sha256('run\n'), mode: 448 }],
  })
  const paths = [stateDir, root, join(root, 'bin'), join(root, 'bin/tool'), join(root, '.generation.json')]
  expect(paths.map(permissions)).toEqual([0o700, 0o700, 0o700, 0o700, 0o600])
})

test('reuses a generation without writing, also after another was published beside it', () => {
  const stateDir = temporaryFolder()
  const { root } = installRuntimeGeneration(stateDir, PLAN)
  // A rewrite in place would change the time, a replacement the inode.
  const { ino, mtimeMs } = statSync(join(root, 'bin/tool'))
  const other = installRuntimeGeneration(stateDir, runtimeGenerationPlan('pnpm', 'linux', ['bin'], [TOOL]))

  expect(installRuntimeGeneration(stateDir, PLAN)).toEqual({
    root,
    obsoletePathDirectories: [stateDir, other.root].flatMap((old) => [
      `${old}/bin`,
      `${old}/private/node-bin`,
    ]),
  })
  expect(statSync(join(root, 'bin/tool'))).toMatchObject({ ino, mtimeMs })
})

function replaceByLink(path: string): void {
  const target = join(temporaryFolder(), 'target')
  renameSync(path, target)
  symlinkSync(target, path)
}

// An intact root has four entries, two folders and two files with the manifest, so an added or
// missing one shows in the count. The links keep the content readable and are told apart by
// `lstat`.
test.for<[string, (root: string) => void]>([
  ['other text', (root) => writeFileSync(join(root, 'bin/tool'), 'evil\n')],
  ['another mode', (root) => chmodSync(join(root, 'bin/tool'), 0o755)],
  ['an extra file', (root) => writeFileSync(join(root, 'bin/git'), '')],
  ['an extra folder', (root) => mkdirSync(join(root, 'private/more'))],
  ['a missing file', (root) => rmSync(join(root, '.generation.json'))],
  ['a linked file', (root) => replaceByLink(join(root, 'bin/tool'))],
  ['a linked folder', (root) => replaceByLink(join(root, 'bin'))],
  ['a linked root', replaceByLink],
])('publishes a clean sibling of a generation with %s, and leaves that one be', ([, taint]) => {
  const stateDir = temporaryFolder()
  const tainted = installRuntimeGeneration(stateDir, PLAN).root
  taint(tainted)
  const left = readdirSync(tainted, { recursive: true })

  const clean = installRuntimeGeneration(stateDir, PLAN)
  expect(clean.root).not.toBe(tainted)
  expect(clean.obsoletePathDirectories).toContain(join(tainted, 'bin'))
  expect(readdirSync(tainted, { recursive: true })).toEqual(left)
  // Both siblings carry the same hash and sort by a random suffix, so the search must be able to
  // pass over the tainted one.
  expect(installRuntimeGeneration(stateDir, PLAN).root).toBe(clean.root)
})

test('leaves nothing behind when a file cannot be written', () => {
  const stateDir = temporaryFolder()
  // The manifest is written before `bin/tool` fails for want of its folder, so the staging folder
  // is not empty when it is discarded.
  const withoutItsFolder = runtimeGenerationPlan('pnpm', 'linux', [], [TOOL])
  expect(() => installRuntimeGeneration(stateDir, withoutItsFolder)).toThrow('ENOENT')
  expect(readdirSync(join(stateDir, 'generations'))).toEqual([])
})

test('writes nothing through a link in place of the state folder', () => {
  const stateDir = temporaryFolder()
  replaceByLink(stateDir)
  expect(() => installRuntimeGeneration(stateDir, PLAN)).toThrow('is not a private directory')
  // Listing follows the link, so this looks into its target.
  expect(readdirSync(stateDir)).toEqual([])
})
