/*
 * Runs the main log and the logger together, with standard error captured in a string and the
 * clock fixed, so files and terminal can be compared exactly. One test covers a working folder,
 * the other the two moments at which it can fail.
 */
import { readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { openMainLogSink } from './main-log.ts'
import { NativeStderrLogger } from './stderr-logger.ts'

const STAMP = '2026-08-06 01:02:03.004'
let stderr = ''

beforeEach(() => {
  vi.setSystemTime(new Date(2026, 7, 6, 1, 2, 3, 4))
  stderr = ''
  // Returns true as the real stream does when it can take more, and keeps the output out of the
  // test report.
  vi.spyOn(process.stderr, 'write').mockImplementation((chunk) => {
    stderr += chunk
    return true
  })
})
afterEach(() => void vi.useRealTimers().restoreAllMocks())

test('opens the log with a header, then writes the same masked lines to the files and the terminal', () => {
  const folder = temporaryFolder({ 'logs/tovu-2020-01-01.log': '' })
  // Dated 1970, so the tidying on opening removes it and only today's two files are counted at the
  // end.
  utimesSync(join(folder, 'logs/tovu-2020-01-01.log'), 0, 0)
  const logger = new NativeStderrLogger(openMainLogSink(folder, '1.2.3'))
  const failure = new Error('broken')
  logger.write('sent Bearer abc.def\r\n')
  logger.errorCause(failure)

  const read = (name: string) => readFileSync(join(folder, 'logs', name), 'utf8')
  const header = `--- tovu-plugin-desktop Calvex智能体 1.2.3 ${process.platform} node ${process.version} run ${Date.now()} ---\n`
  expect(stderr).toBe(`${STAMP} sent Bearer ****\n${STAMP} ${failure.stack}\n`)
  expect(read('tovu-2026-08-06.error.log')).toBe(stderr)
  // The header stands in the full log alone; the error log and the terminal never get it.
  expect(read('tovu-2026-08-06.log')).toBe(header + stderr)
  expect(readdirSync(join(folder, 'logs'))).toHaveLength(2)
})

// A file named `logs` makes opening fail, which is reported once, and the logger runs without a
// sink. Removing the folder later makes the append fail, which the logger swallows without a
// report.
test('still reaches the terminal when the folder is unusable, from the start or later', () => {
  new NativeStderrLogger(openMainLogSink(temporaryFolder({ logs: '' }), '1.2.3')).error('first')

  const folder = temporaryFolder()
  const logger = new NativeStderrLogger(openMainLogSink(folder, '1.2.3'))
  rmSync(join(folder, 'logs'), { recursive: true })
  logger.error('second')
  expect(stderr.split('\n')).toEqual([
    'tovu-plugin-desktop: file logging unavailable: tovu-plugin-desktop: log path is not a directory',
    `${STAMP} first`,
    `${STAMP} second`,
    '',
  ])
})
