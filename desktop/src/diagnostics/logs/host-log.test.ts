import { readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { testHostStart } from '../../../testing/host.ts'
import { startIsolatedDesktopHost } from '../../host/process/supervisor.ts'
import { openHostLogSink } from './host-log.ts'

test('the Host boots without a log when its folder cannot be made', async () => {
  const start = testHostStart()
  const logDirectory = join(temporaryFolder({ logs: 'a file' }), 'logs/host')
  await startIsolatedDesktopHost({ ...start, host: { ...start.host, logDirectory } })
  expect(start.runtime.shells.size).toBe(1)
})

test('refuses a link in place of the folder', () => {
  const [link, target] = [join(temporaryFolder(), 'host'), temporaryFolder()]
  symlinkSync(target, link)
  expect(() => openHostLogSink(link)).toThrow('refusing linked log directory')
  expect(readdirSync(target)).toEqual([])
})
