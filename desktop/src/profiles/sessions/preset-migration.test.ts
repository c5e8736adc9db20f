/*
 * Runs the preset migration on real temporary folders whose logs are built from Zstandard frames,
 * and checks the counts, the bytes on disk and the logger's calls. The cases cover a rewrite, logs
 * that must stay untouched, logs too large to read whole, undecodable logs and a scan spread over
 * several starts. The last of these passes in a counting clock, so running out of time needs no
 * waiting.
 */
import { randomBytes } from 'node:crypto'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { constants, zstdCompressSync } from 'node:zlib'
import { expect, it, vi } from 'vitest'
import { permissions, temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { migrateRetiredSessionPresets as migrate } from './preset-migration.ts'

const LOG = 'project/session/session.v3.jsonl.zstd'
/**
 * Each call gives one complete frame. The checksum flag matches what the migration writes, so
 * whole files can be compared.
 */
const frame = (content: string | Buffer) =>
  zstdCompressSync(content, { params: { [constants.ZSTD_c_checksumFlag]: 1 } })
/**
 * The non-ASCII `cwd` shows that multi-byte text survives the rewrite unchanged.
 */
const header = (preset: string) => `{"type":"session","cwd":"/工作","agentPreset":"${preset}"}\n`
const createLogger = () => ({ info: vi.fn(), warn: vi.fn() })

it('rewrites only the header, keeps the mode and never writes through a leftover link', async () => {
  // Raw, run-length and compressed blocks, with and without a checksum.
  const events = [
    frame(randomBytes(200_000)),
    zstdCompressSync(Buffer.alloc(400_000)),
    frame('{}\n'.repeat(99)),
  ]
  const root = temporaryFolder({
    [LOG]: Buffer.concat([frame(header('minimal')), ...events]),
    victim: 'mine',
  })
  const path = join(root, LOG)
  chmodSync(path, 0o640)
  // The link sits at the migration's temporary name. Writing through it would overwrite `victim`.
  symlinkSync(join(root, 'victim'), `${path}.preset-migration`)
  const logger = createLogger()

  expect(await migrate(root, logger)).toEqual({ scanned: 1, migrated: 1 })
  // The header now names `standard`, which is not retired, so the log is scanned but not
  // rewritten, and no second message is logged.
  expect(await migrate(root, logger)).toEqual({ scanned: 1, migrated: 0 })
  expect(readFileSync(path).equals(Buffer.concat([frame(header('standard')), ...events]))).toBe(true)
  expect(permissions(path)).toBe(0o640)
  expect(readFileSync(join(root, 'victim'), 'utf8')).toBe('mine')
  expect(readdirSync(dirname(path))).toHaveLength(1)
  expect(logger.info.mock.calls).toEqual([
    ['tovu-plugin-desktop: migrated 1 of 1 session logs to preset "standard"'],
  ])
})

// The torn log passes the look at its first frame, but its last frame ends one byte beyond the
// file, so the run of frames is not complete.
it.each([
  ['a preset that is still offered', frame(header('builder'))],
  ["events in the header's frame", frame(`${header('ptc')}{"type":"event"}\n`)],
  ['a torn last frame', Buffer.concat([frame(header('ptc')), frame('{}\n').subarray(0, -1)])],
  ['plain text', Buffer.from(header('ptc'))],
])('silently leaves a log with %s', async (_, content) => {
  // The second file names a retired preset too, but its name is not accepted as a log's, so
  // `scanned` stays 1.
  const root = temporaryFolder({
    [LOG]: content,
    'project/session/session.v02.jsonl.zstd': frame(header('ptc')),
  })
  const logger = createLogger()
  expect(await migrate(root, logger)).toEqual({ scanned: 1, migrated: 0 })
  expect(readFileSync(join(root, LOG))).toEqual(content)
  expect(logger.warn).not.toHaveBeenCalled()
})

it.each([
  ['a preset that is still offered', frame(header('builder'))],
  ['plain text', Buffer.from(header('ptc'))],
])('does not read all of a log with %s', async (_, content) => {
  const root = temporaryFolder({ [LOG]: content })
  truncateSync(join(root, LOG), 3 * 2 ** 30) // more than Node can read at once
  const logger = createLogger()
  expect(await migrate(root, logger)).toEqual({ scanned: 1, migrated: 0 })
  // An attempt to read the whole file would fail and be logged as a warning, so silence shows that
  // only the start was read.
  expect(logger.warn).not.toHaveBeenCalled()
})

it('rewrites a header that is unusually long', async () => {
  // 50,000 random bytes make 100,000 hex digits, which compress to about half. The frame therefore
  // ends beyond the 16 KiB read first, and the whole log must be read to learn the preset.
  const long = (preset: string) => header(preset).replace('/工作', randomBytes(50_000).toString('hex'))
  const root = temporaryFolder({ [LOG]: frame(long('ptc')) })
  expect(await migrate(root, createLogger())).toEqual({ scanned: 1, migrated: 1 })
})

it('warns of a log that it cannot decode, and goes on', async () => {
  const badChecksum = frame(header('ptc'))
  // The last four bytes are the frame's checksum, so decompression fails.
  badChecksum.fill(0, badChecksum.length - 4)
  // `z` sorts after `project`, so the second log is reached only if the scan goes on after the
  // failure.
  const root = temporaryFolder({ [LOG]: badChecksum, 'z/z/session.jsonl.zstd': frame(header('korvel')) })
  const logger = createLogger()
  expect(await migrate(root, logger)).toEqual({ scanned: 2, migrated: 1 })
  expect(logger.warn.mock.calls).toEqual([[expect.stringContaining(`skipped "${join(root, LOG)}": `)]])
  expect(await migrate(join(root, 'missing'), logger)).toEqual({ scanned: 0, migrated: 0 })
})

it('goes on at the next start where its time ran out, and scans all again once it got through', async () => {
  const log = (session: string) => ({ [`sessions/${session}/session.jsonl.zstd`]: frame(header('ptc')) })
  // As whole paths `a b/1` sorts before `a/1`, since a space comes before a slash, yet project `a`
  // comes before `a b`. Places must be compared part by part.
  const home = temporaryFolder(Object.assign({}, ...['a/1', 'a/2', 'a b/1', 'c/1', 'c/2', 'c/3'].map(log)))
  const place = join(home, 'sessions.preset-migration')
  // Each reading adds `stepMs`. With 10,000 the first gives 10,000 and an end of 30,000, so the
  // scan stops after its second place; with 1 it never runs out here.
  const start = async (stepMs: number) => {
    let time = 0
    return (await migrate(join(home, 'sessions'), createLogger(), () => (time += stepMs))).migrated
  }
  const slowStarts = async () => {
    const migrated = [await start(10_000)]
    while (existsSync(place) && migrated.length < 9) migrated.push(await start(10_000))
    return migrated
  }

  expect(await start(10_000)).toBe(2)
  // The remembered session need not exist any more: the scan goes on with whatever sorts after it.
  rmSync(join(home, 'sessions', readFileSync(place, 'utf8')), { recursive: true })
  writeFiles(home, { ...log('a/0'), ...log('a b/2') })
  // The starts cover `a` and `a b/1`, then `a b/2` and `a b`, then `c/1` and `c/2`, then `c/3` and
  // `c`, then nothing, which removes the place. `a/0` sorts before the first place, so only the
  // full scan finds it.
  expect([await slowStarts(), await start(1)]).toEqual([[1, 1, 2, 1, 0], 1])

  for (const damage of [() => mkdirSync(place), () => writeFileSync(place, 'zz')]) {
    writeFiles(home, log('c/3'))
    damage()
    // The order depends on the damage: a folder there reads as no place, so the first start
    // migrates, while `zz` sorts after every project, so only the second does.
    expect([await start(1), await start(1)].sort()).toEqual([0, 1])
    expect(existsSync(place)).toBe(false)
  }
})
