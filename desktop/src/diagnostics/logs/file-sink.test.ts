/*
 * Exercises the log sink on real temporary folders with the clock held one second before local
 * midnight, so the expected file names are fixed and a day change needs only one clock step. Tests
 * write through a sink and then compare the whole folder, which also catches a file that should
 * not be there. Limits of a few bytes make rotation and eviction happen after one or two lines.
 */
import { readdirSync, readFileSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { DESKTOP_LOG_LIMITS, LogFileSink } from './file-sink.ts'

const TINY = { maxFileBytes: 10, maxDirectoryBytes: 1000 }

// Built from local date parts, month 7 being August, so the expected names hold in whatever time
// zone the tests run.
beforeEach(() => void vi.setSystemTime(new Date(2026, 7, 16, 23, 59, 59)))
afterEach(() => void vi.useRealTimers())

/**
 * Leaves out folders and links, so a test that plants them lists only regular files in its
 * expectation.
 */
function contents(folder: string): Record<string, string> {
  const files = readdirSync(folder, { withFileTypes: true }).filter((entry) => entry.isFile())
  return Object.fromEntries(files.map(({ name }) => [name, readFileSync(join(folder, name), 'utf8')]))
}

// The header keeps its `code=1` while the same shape is masked in an ordinary line. The 17th has
// no error log, because a file first appears when a line is appended to it.
test('masks lines, copies problems to the error log and changes files at local midnight', () => {
  const folder = temporaryFolder()
  const sink = new LogFileSink(folder, DESKTOP_LOG_LIMITS)
  sink.writeHeader('code=1')
  sink.write('info', 'code=2')
  sink.write('warn', 'late')
  vi.setSystemTime(new Date(2026, 7, 17))
  sink.write('debug', 'early')
  expect(contents(folder)).toEqual({
    'tovu-2026-08-16.log': 'code=1\ncode=****\nlate\n',
    'tovu-2026-08-16.error.log': 'late\n',
    'tovu-2026-08-17.log': 'early\n',
  })
})

// The newline counts towards the 10 bytes: two lines of 5 fill a file, and even an empty third
// line needs the next. Each two-character Chinese line takes 6 + 1 bytes. A line is cut to 9
// bytes, and after `123456` only 3 remain for a 4-byte emoji, so it is dropped whole.
test.for([
  ['fills a file exactly', ['1234', '5678', ''], ['1234\n5678\n', '\n']],
  ['counts bytes, not characters', ['日志', '记录'], ['日志\n', '记录\n']],
  ['cuts between characters', ['1234567890ab', '123456😀'], ['123456789\n', '123456\n']],
] as const)('%s', ([, lines, [first, second]]) => {
  const folder = temporaryFolder()
  const sink = new LogFileSink(folder, TINY)
  for (const line of lines) sink.write('info', line)
  expect(contents(folder)).toEqual({ 'tovu-2026-08-16.log': first, 'tovu-2026-08-16.1.log': second })
})

// Segment 10 must win over 9 by number, not by name. It holds 9 bytes, so 5 more need a new
// segment; 11 is a folder, which leaves 12. The link in the error log's place is passed over in
// the same way.
test('continues where an earlier process stopped and steps around what is not a file', () => {
  const folder = temporaryFolder({
    'tovu-2026-08-16.9.log': '',
    'tovu-2026-08-16.10.log': '12345678\n',
    'tovu-2026-08-16.11.log/inside': '',
  })
  symlinkSync(join(folder, 'elsewhere'), join(folder, 'tovu-2026-08-16.error.log'))
  new LogFileSink(folder, TINY).write('error', 'next')
  expect(contents(folder)).toEqual({
    'tovu-2026-08-16.9.log': '',
    'tovu-2026-08-16.10.log': '12345678\n',
    'tovu-2026-08-16.12.log': 'next\n',
    'tovu-2026-08-16.error.1.log': 'next\n',
  })
})

// Each line takes 9 bytes and so its own segment. The second and the third each bring the total to
// 18, over 15, and the oldest segment goes.
test('drops the oldest segments as the folder outgrows its cap', () => {
  const folder = temporaryFolder()
  const sink = new LogFileSink(folder, { maxFileBytes: 10, maxDirectoryBytes: 15 })
  for (const line of ['11111111', '22222222', '33333333']) sink.write('info', line)
  expect(contents(folder)).toEqual({ 'tovu-2026-08-16.2.log': '33333333\n' })
})

test('removes only its own files, by age or all of them', () => {
  const folder = temporaryFolder({ 'tovu-2020-01-01.log': '', 'notes.log': '', 'tovu-2020-01-02.log/x': '' })
  // Age is taken from the modification time, not from the date in the name. The cutoff falls at
  // the end of 9 August, so these are too old and the file set to 10 August stays.
  for (const name of readdirSync(folder)) utimesSync(join(folder, name), 0, new Date(2026, 7, 9))
  const sink = new LogFileSink(folder, TINY)
  sink.write('info', '12345678')
  utimesSync(join(folder, 'tovu-2026-08-16.log'), 0, new Date(2026, 7, 10))
  sink.purgeOlderThan(7)
  expect(readdirSync(folder).sort()).toEqual(['notes.log', 'tovu-2020-01-02.log', 'tovu-2026-08-16.log'])

  // The sink must also forget its position: had it still counted the 9 bytes written before,
  // `fresh` would land in segment 1.
  sink.clear()
  sink.write('info', 'fresh')
  expect(contents(folder)).toEqual({ 'notes.log': '', 'tovu-2026-08-16.log': 'fresh\n' })
})

test('refuses a linked folder, a file in its place and limits without room', () => {
  const folder = temporaryFolder({ file: '' })
  symlinkSync(temporaryFolder(), join(folder, 'link'))
  expect(() => new LogFileSink(join(folder, 'link'), TINY)).toThrow('refusing linked log directory')
  expect(() => new LogFileSink(join(folder, 'file'), TINY)).toThrow('log path is not a directory')
  // Two bytes are the least that hold one byte of text and its newline.
  expect(() => new LogFileSink(folder, { ...TINY, maxFileBytes: 1 })).toThrow('limits must be positive')
})
