/*
 * Checks that a link in the place of the host log folder makes opening throw rather than return
 * undefined, and that its target stays empty.
 */
import { readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { openHostLogSink } from './host-log.ts'

test('refuses a link in place of the folder', () => {
  const [link, target] = [join(temporaryFolder(), 'host'), temporaryFolder()]
  symlinkSync(target, link)
  expect(() => openHostLogSink(link)).toThrow('refusing linked log directory')
  expect(readdirSync(target)).toEqual([])
})
