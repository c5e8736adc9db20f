/*
 * Drives both process watchers with plain event emitters in place of Electron and the Node
 * process, and compares the exact lines they log. The exit function writes a line to the same
 * logger, so the order of logging and exiting can be checked too.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import { recordingLogger } from '../../../testing/logger.ts'
import {
  installDesktopChildProcessLogging,
  installDesktopUncaughtExceptionLogging,
} from './process-watchers.ts'

test('logs each lost child process until it is removed', () => {
  const [app, logger] = [new EventEmitter(), recordingLogger()]
  const remove = installDesktopChildProcessLogging(app, logger)
  const gone = (details: object) => app.emit('child-process-gone', {}, details)
  // As an unsigned 32-bit number -1073741819 is 3221225477, which is c0000005 in hexadecimal.
  gone({ type: 'GPU', reason: 'crashed', exitCode: -1073741819 })
  gone({ type: 'Utility', name: 'Network', serviceName: 'net', reason: 'killed', exitCode: 0 })
  remove()
  // Comes after the removal, so it must not add a third line.
  gone({ type: 'GPU', reason: 'crashed', exitCode: 1 })
  expect(logger.lines).toEqual([
    'tovu-plugin-desktop: child process gone (type: GPU, reason: crashed, exitCode: -1073741819 / 0xc0000005)',
    'tovu-plugin-desktop: child process gone (type: Utility, name: Network, service: net, reason: killed, exitCode: 0 / 0x00000000)',
  ])
})

test('logs the first uncaught exception and then asks once to exit', () => {
  const [source, logger] = [new EventEmitter(), recordingLogger()]
  const install = () =>
    installDesktopUncaughtExceptionLogging(source, logger, (code) => logger.error(`exit ${code}`))
  // Installs a watcher and removes it at once. If it were still attached, the first exception
  // would be logged twice.
  install()()
  install()
  source.emit('uncaughtException', new Error('first'))
  source.emit('uncaughtException', new Error('second'))
  // The second exception leaves no trace, and the cause is logged before the exit is asked for.
  expect(logger.lines).toEqual(['first', 'exit 1'])
})
