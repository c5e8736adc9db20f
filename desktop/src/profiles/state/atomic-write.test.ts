/*
 * Makes the first removal of a lock file fail and checks that three tasks queued under one path
 * still run strictly one after another, each settling with its own outcome.
 */
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { whileLocked } from './atomic-write.ts'

test('a lock that could not be released keeps no other task of this process waiting', async () => {
  const path = join(temporaryFolder(), 'state.json')
  // A virus scanner is reading the file of the lock.
  const removal = vi.spyOn(fs, 'rmSync').mockImplementationOnce(() => {
    // Thrown once only, so later removals reach the real function.
    throw Object.assign(new Error('EPERM'), { code: 'EPERM' })
  })
  // Named imports of a builtin see the spy only after this sync, and the original again only after
  // the second one.
  syncBuiltinESMExports()
  onTestFinished(() => {
    removal.mockRestore()
    syncBuiltinESMExports()
  })

  const events: string[] = []
  const change = (name: string) =>
    whileLocked(path, async () => {
      events.push(`${name} begins`)
      // Gives a wrongly overlapping task time to show up in the events.
      await pause(1)
      events.push(`${name} ends`)
      if (name === 'b') throw new Error('nothing to change')
      return name
    })
  expect(await Promise.allSettled([change('a'), change('b'), change('c')])).toMatchObject([
    { value: 'a' },
    { reason: { message: 'nothing to change' } },
    { value: 'c' },
  ])
  expect(events.join()).toBe('a begins,a ends,b begins,b ends,c begins,c ends')
})
