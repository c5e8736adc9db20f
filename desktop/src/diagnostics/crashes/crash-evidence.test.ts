/*
 * Plays through starts and exits of the application on a temporary data folder and checks the log
 * lines and the marker file they leave. A crash is imitated by starting again without marking the
 * first run clean. Each start uses a fake crash reporter and a recording logger, so failures that
 * are only logged become visible as lines.
 */
import { existsSync, linkSync, readdirSync, readFileSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { recordingLogger } from '../../../testing/logger.ts'
import { DESKTOP_ACTIVE_RUN_ENTRY, desktopActiveRunPath } from './active-run.ts'
import { startDesktopCrashEvidence } from './crash-evidence.ts'

function start(userDataDir: string, startReporter = vi.fn()) {
  const logger = recordingLogger()
  const crashReporter = { start: startReporter }
  const markClean = startDesktopCrashEvidence({ userDataDir, appVersion: '1.2.3', crashReporter, logger })
  return { markClean, lines: logger.lines, startReporter }
}

test('keeps dumps local and leaves nothing to report after an orderly exit', () => {
  const folder = temporaryFolder()
  const marker = desktopActiveRunPath(folder)
  const run = start(folder)
  // The exact options matter: uploadToServer must be false, or dumps would leave the machine.
  expect(run.startReporter).toHaveBeenCalledExactlyOnceWith({
    productName: 'Calvex智能体',
    uploadToServer: false,
    globalExtra: { appVersion: '1.2.3', platform: process.platform, arch: process.arch },
  })
  // The folder and the marker are open to their owner alone.
  expect([permissions(dirname(marker)), permissions(marker)]).toEqual([0o700, 0o600])
  run.markClean()
  // A second call must be harmless, although the marker is already gone.
  run.markClean()
  expect(readdirSync(dirname(marker))).toEqual([])
  // The second start finds no marker, so it has nothing to report either.
  expect([...run.lines, ...start(folder).lines]).toEqual([])
})

// Both starts share one process and so one pid; the random owner id is what tells their markers
// apart.
test('reports a run that never ended, which can no longer clear the marker', () => {
  const folder = temporaryFolder()
  const marker = desktopActiveRunPath(folder)
  const first = start(folder)
  const { startedAt } = JSON.parse(readFileSync(marker, 'utf8'))
  expect(start(folder).lines).toEqual([
    `tovu-plugin-desktop: previous desktop run did not shut down cleanly (startedAt: ${startedAt}, pid: ${process.pid}, version: 1.2.3)`,
  ])
  // The second start has replaced the marker with its own. Had the first run removed it, a crash
  // of the second would go unnoticed.
  first.markClean()
  expect(existsSync(marker)).toBe(true)
})

// Text that is not JSON, JSON that is not a record, and a record whose pid is a string. Each
// counts as a previous run that ended badly, and none blocks the new marker.
test.for(['{partial', 'null', '{"startedAt":"x","pid":"1","version":"1"}'])(
  'replaces the damaged marker %s',
  (text) => {
    const folder = temporaryFolder({ [DESKTOP_ACTIVE_RUN_ENTRY]: text })
    const run = start(folder)
    run.markClean()
    expect(run.lines).toEqual([expect.stringContaining('(active run marker unreadable)')])
    expect(existsSync(desktopActiveRunPath(folder))).toBe(false)
  },
)

// Runs once with a hard link and once with a symbolic link in the marker's place.
test.for([linkSync, symlinkSync])('only logs its failures and never touches a linked marker %#', (link) => {
  const folder = temporaryFolder({ other: 'kept' })
  const marker = desktopActiveRunPath(folder)
  const first = start(folder)
  rmSync(marker)
  link(join(folder, 'other'), marker)
  first.markClean()
  const second = start(
    folder,
    vi.fn(() => {
      throw new Error('no handler')
    }),
  )
  // Adds no line of its own: tracking never began for this run, so there is nothing to clear.
  second.markClean()
  expect([...first.lines, ...second.lines]).toEqual([
    'tovu-plugin-desktop: failed to clear active run marker: tovu-plugin-desktop: active run marker is invalid',
    'tovu-plugin-desktop: local crash reporting unavailable: no handler',
    'tovu-plugin-desktop: active run tracking unavailable: tovu-plugin-desktop: active run marker is invalid',
  ])
  // Reading through the marker still gives the other file's content, so the link was neither
  // replaced nor written through.
  expect(readFileSync(marker, 'utf8')).toBe('kept')
})
