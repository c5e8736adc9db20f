/*
 * Runs a real logger context against a log folder and compares the whole file, which shows
 * masking, time and threshold together.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { FileExporter } from './file-exporter.ts'
import { DESKTOP_LOG_LIMITS, LogFileSink } from './file-sink.ts'

test('writes masked messages under their own time, by a threshold that changes at once', () => {
  // Months count from zero, so 7 is August.
  vi.setSystemTime(new Date(2026, 7, 16, 12))
  onTestFinished(() => void vi.useRealTimers())
  const folder = temporaryFolder()
  const exporter = new FileExporter(new LogFileSink(folder, DESKTOP_LOG_LIMITS))
  const ctx = new Context()
  ctx.logger.exporter(exporter)
  const logger = ctx.logger('test')

  logger.debug('dropped')
  logger.info('token=%s', 'abc')
  exporter.setThreshold('error')
  logger.warn('dropped')
  // Handed over directly, with a time three hours before the clock's: the line bears the message's
  // own time but keeps its place in the file.
  exporter.export({ ts: new Date(2026, 7, 16, 9).getTime(), name: 'late', type: 'error', args: ['failed'] })
  exporter.setThreshold('debug')
  logger.debug('detail')

  expect(readFileSync(join(folder, 'tovu-2026-08-16.log'), 'utf8').split('\n')).toEqual([
    '2026-08-16 12:00:00.000 [I] [test] token=****',
    '2026-08-16 09:00:00.000 [E] [late] failed',
    '2026-08-16 12:00:00.000 [D] [test] detail',
    '',
  ])
})
