/*
 * Runs the clearing on a real folder with a fixed date, so the result does not depend on the day
 * of the run.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { clearTodayLogFiles } from './clear-logs.ts'

test("empties today's logs, the Host's too, and nothing else", async () => {
  const today = [
    'tovu-2026-03-04.log',
    'tovu-2026-03-04.error.log',
    'tovu-2026-03-04.2.log',
    'host/tovu-2026-03-04.log',
  ]
  const others = ['tovu-2026-03-03.log', 'readme.txt']
  const folder = temporaryFolder({
    ...Object.fromEntries([...today, ...others].map((name) => [name, 'abc'])),
    'tovu-2026-03-04.3.log': '',
  })
  // The name matches today's pattern but is a link. Following it would empty `readme.txt`, which
  // has to keep its text.
  symlinkSync('readme.txt', join(folder, 'tovu-2026-03-04.4.log'))

  // Four files of three bytes make 12; the file that was already empty is not counted.
  expect(await clearTodayLogFiles(folder, '2026-03-04')).toEqual({ fileCount: 4, totalBytes: 12 })
  expect([...today, ...others].filter((name) => readFileSync(join(folder, name), 'utf8'))).toEqual(others)
  expect(await clearTodayLogFiles(join(folder, 'missing'))).toEqual({ fileCount: 0, totalBytes: 0 })
})
