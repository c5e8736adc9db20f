/*
 * Builds small data folders, exports them through a real worker thread and checks the resulting
 * zip with the unzip program. Most cases look at entry names, entry bytes and the facts in
 * system-info.txt, which together show what was taken, left out or refused. Two parts go below the
 * full export: publishing is fed a generator that fails midway, and the wait for the worker is
 * given tiny scripts that hang or exit. File times are set by hand where the order of logs or
 * archives matters.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { readdirSync, symlinkSync, utimesSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { expect, type TestContext, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { exportDesktopDiagnostics, waitForDiagnosticExportWorker } from './export.ts'
import { publishArchive } from './publish.ts'

const appVersion = '1.2.3'

/** Exports, and reads the archive back with a reader that is not ours. */
async function exported(context: TestContext, folder: string, maxEvidenceBytes?: number) {
  // Takes the test context along with the program's name, because the archive cannot be checked
  // without unzip.
  const unzip = requireProgram('unzip', context)
  const path = await exportDesktopDiagnostics(folder, { appVersion, maxEvidenceBytes })
  // Without an encoding execFileSync returns a Buffer, so binary entries can be compared byte for
  // byte; text entries are converted by the caller.
  const read = (name: string) => execFileSync(unzip, ['-p', path, name])
  // Each line of system-info.txt is one fact, as in "included-log-files: 2". All values stay
  // strings, so the expectations below compare with '2' and 'true', not with a number or a
  // boolean.
  const facts = String(read('system-info.txt')).trimEnd().split('\n')
  return {
    read,
    names: String(execFileSync(unzip, ['-Z1', path]))
      .trimEnd()
      .split('\n'),
    info: Object.fromEntries(facts.map((line) => line.split(': '))),
  }
}

/** Gives the files rising modification times. */
function oldestFirst(folder: string, names: string[], start = 0): void {
  // utimesSync takes seconds, so with start 0 the first name gets modification time 0, the second
  // 1 and so on. The last name is the newest.
  for (const [index, name] of names.entries()) utimesSync(join(folder, name), 0, start + index)
}

// Covers selection, order and content at once: notes.txt, metadata.json and the log below
// logs/host must not show up among the names.
test('archives the evidence in order, byte for byte, and nothing else', async (context) => {
  // Random bytes hardly compress and match nothing by chance, so a truncated or altered dump would
  // fail the comparison.
  const dump = randomBytes(500_000)
  const folder = temporaryFolder({
    'lifecycle-events/startup.jsonl': 'torn\n',
    'crash-evidence/active-run.json': '{}',
    'Crashpad/reports/a.DMP': dump,
    'Crashpad/reports/metadata.json': '',
    'logs/tovu-2026-08-15.log': '',
    'logs/tovu-2026-08-16.error.log': 'hello\n',
    'logs/host/tovu-2026-08-16.log': '',
    'logs/notes.txt': 'private',
  })
  // The dates in the names contradict the modification times on purpose: the log named 08-15 is
  // the newer file and is therefore expected first.
  oldestFirst(folder, ['logs/tovu-2026-08-16.error.log', 'logs/tovu-2026-08-15.log'])
  // Three links that would each pass by name: a log and a dump that point to the private notes,
  // and a folder that holds a dump. None may be followed.
  symlinkSync(join(folder, 'logs/notes.txt'), join(folder, 'logs/tovu-2026-08-14.log'))
  symlinkSync(join(folder, 'logs/notes.txt'), join(folder, 'Crashpad/b.dmp'))
  symlinkSync(temporaryFolder({ 'c.dmp': '' }), join(folder, 'Crashpad/linked'))

  const { names, read, info } = await exported(context, folder)
  expect(names).toEqual([
    'lifecycle-events/startup.jsonl',
    'lifecycle-events/summary.json',
    'crash-evidence/active-run.json',
    'crash-dumps/reports/a.DMP',
    'tovu-2026-08-15.log',
    'tovu-2026-08-16.error.log',
    'system-info.txt',
  ])
  expect(read('crash-dumps/reports/a.DMP').equals(dump)).toBe(true)
  // A fact that is added or dropped changes this count, so the test must be changed along with
  // system-info.txt.
  expect(Object.keys(info)).toHaveLength(20)
  // The fixed part of the byte count is 500,000 for the dump, 5 for 'torn' with its newline, 2 for
  // the marker and 6 for 'hello' with its newline, which makes 500,013. The generated summary
  // counts as evidence too, and the empty log adds nothing.
  expect(info).toMatchObject({
    'desktop-version': appVersion,
    'included-log-files': '2',
    'included-evidence-bytes': String(500_013 + read('lifecycle-events/summary.json').length),
    'included-active-run-marker': 'true',
    'included-lifecycle-summary': 'true',
    'evidence-byte-limit': '52428800',
  })
})

// With a budget of 10 the lifecycle events take 4 and leave 6. The summary does not fit, nor does
// the dump of 8 or the newer log of 7, but the older log of 6 does, which brings the total to
// exactly 10.
test('leaves out whole what does not fit the budget, and goes on to smaller files', async (context) => {
  const folder = temporaryFolder({
    'lifecycle-events/startup.jsonl': 'bad\n',
    'Crashpad/a.dmp': '12345678',
    'logs/tovu-2026-08-15.log': '123456',
    'logs/tovu-2026-08-16.log': '1234567',
  })
  oldestFirst(folder, ['logs/tovu-2026-08-15.log', 'logs/tovu-2026-08-16.log'])
  const { names, info } = await exported(context, folder, 10)
  expect(names).toEqual(['lifecycle-events/startup.jsonl', 'tovu-2026-08-15.log', 'system-info.txt'])
  expect(info).toMatchObject({
    'included-evidence-bytes': '10',
    'omitted-lifecycle-summary': 'true',
    'omitted-crash-dumps': '1',
    'omitted-log-files': '1',
    'omitted-active-run-marker': 'false',
  })
})

// The user may keep the whole data folder behind a link, so the link at its root is followed. The
// linked lifecycle-events folder inside it is not, although the startup.jsonl behind it is a
// regular file.
test('skips evidence behind a link inside the data folder, but not behind one to that folder', async (context) => {
  const parent = temporaryFolder({ 'real/data/crash-evidence/active-run.json': '{}' })
  symlinkSync(temporaryFolder({ 'startup.jsonl': 'private' }), join(parent, 'real/data/lifecycle-events'))
  symlinkSync(join(parent, 'real/data'), join(parent, 'link'))
  const { names } = await exported(context, join(parent, 'link'))
  expect(names).toEqual(['crash-evidence/active-run.json', 'system-info.txt'])
})

// The first two folders are read and the third is written to, yet a link is refused for each. The
// refusal arises in the worker and must reach the caller with its text intact.
test.for([
  ['logs', 'log'],
  ['Crashpad', 'crash dump'],
  ['diagnostics', 'diagnostics'],
] as const)('refuses a linked %s folder', async ([name, purpose]) => {
  const [folder, target] = [temporaryFolder(), temporaryFolder()]
  symlinkSync(target, join(folder, name))
  await expect(exportDesktopDiagnostics(folder, { appVersion })).rejects.toThrow(
    `refusing linked ${purpose} directory`,
  )
  // Nothing may have been written through the link before the refusal.
  expect(readdirSync(target)).toEqual([])
})

// A version with a line break would add a line of its own to system-info.txt, here "app: x", that
// reads like a real fact.
test('refuses an impossible budget and a version that would forge lines', async () => {
  const folder = temporaryFolder()
  await expect(exportDesktopDiagnostics(folder, { appVersion, maxEvidenceBytes: 0.5 })).rejects.toThrow(
    'positive integer',
  )
  await expect(exportDesktopDiagnostics(folder, { appVersion: '1\napp: x' })).rejects.toThrow(
    'single non-empty line',
  )
})

test('keeps three archives, the new one among them even after the clock was set back', async () => {
  // Listed from oldest to newest by modification time, which differs from the order of the numbers
  // in the names, so sorting by name would remove the wrong archive.
  const older = ['diagnostics-3.zip', 'diagnostics-1.zip', 'diagnostics-2-ab.zip']
  const folder = temporaryFolder(
    Object.fromEntries([...older, 'mine.zip'].map((name) => [`diagnostics/${name}`, ''])),
  )
  // An hour ahead of now, so the archive made next looks older than all of these.
  oldestFirst(join(folder, 'diagnostics'), ['mine.zip', ...older], Date.now() / 1000 + 3600)
  const path = await exportDesktopDiagnostics(folder, { appVersion })
  // The new archive and the two newest old ones stay; diagnostics-3.zip goes as the oldest. The
  // file mine.zip is older still, but its name is not that of an archive, so it neither counts nor
  // gets removed.
  expect(new Set(readdirSync(dirname(path)))).toEqual(
    new Set([basename(path), ...older.slice(1), 'mine.zip']),
  )
})

test('leaves no half archive when reading fails on the way', async () => {
  const folder = temporaryFolder()
  // The first entry is already being written when the generator throws, so there is a temporary
  // file to clean up.
  function* entries() {
    yield { name: 'first', content: randomBytes(500_000) }
    throw new Error('disk failure')
  }
  await expect(publishArchive(folder, entries())).rejects.toThrow('disk failure')
  expect(readdirSync(join(folder, 'diagnostics'))).toEqual([])
})

/**
 * The interval keeps the thread alive without ever posting a message, so it ends only when it is
 * terminated.
 */
const SILENT = 'setInterval(() => {}, 1000)'

// The signals are made by functions, so that the 20ms start to run within the test and not while
// the table is built. In a worker process.exit ends just that thread, not the test run.
test.for([
  ['overruns', SILENT, 20, undefined, { message: expect.stringContaining('timed out after 20ms') }],
  ['is cancelled', SILENT, 60_000, () => AbortSignal.timeout(20), { name: 'AbortError' }],
  ['was cancelled before', SILENT, 60_000, () => AbortSignal.abort(), { name: 'AbortError' }],
  ['exits', 'process.exit(3)', 60_000, undefined, { message: expect.stringContaining('exited with code 3') }],
] as const)(
  'fails and leaves no thread when the worker %s',
  async ([, script, timeoutMs, signal, failure]) => {
    const worker = new Worker(script, { eval: true })
    // Listens before the wait begins, since an exit that happens during the wait would otherwise
    // be missed.
    const ended = once(worker, 'exit')
    await expect(waitForDiagnosticExportWorker(worker, timeoutMs, signal?.())).rejects.toMatchObject(failure)
    // Hangs until the test times out if the thread is still alive.
    await ended
  },
)
