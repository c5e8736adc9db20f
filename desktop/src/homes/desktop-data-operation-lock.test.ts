/*
 * Checks the lock with real child processes, because a dead owner and a failed write are hard to
 * imitate within one process. Each child runs a one-line script that takes the lock and exits. The
 * parent then looks at what was left on disk and goes on using the same folder.
 */
import { spawnSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import {
  acquireDesktopDataOperationLock,
  assertDesktopDataOperationLockOwner,
  desktopDataOperationLockPath,
} from './desktop-data-operation-lock.ts'

const moduleUrl = import.meta.resolve('./desktop-data-operation-lock.ts')
const acquiring = (folder: string) =>
  `(await import('${moduleUrl}')).acquireDesktopDataOperationLock('${folder}', 'old')`

test('takes over from a dead owner, and keeps others out until released', () => {
  const folder = temporaryFolder()
  // The child exits without releasing, so its record stays behind with the id of a process that
  // has ended.
  spawnSync(process.execPath, ['-e', acquiring(folder)])
  expect(existsSync(desktopDataOperationLockPath(folder))).toBe(true)

  const lease = acquireDesktopDataOperationLock(folder, 'reset')
  expect(() => acquireDesktopDataOperationLock(folder, 'change')).toThrow('Desktop data is busy with reset')
  assertDesktopDataOperationLockOwner(folder, lease.id)
  lease.release()
  acquireDesktopDataOperationLock(folder, 'change')
  // The lock now belongs to the `change` operation. This second release has no effect and must not
  // remove it.
  lease.release()
  expect(() => assertDesktopDataOperationLockOwner(folder, lease.id)).toThrow('token is stale')
})

test('leaves no lock behind when its record cannot be written', () => {
  const folder = temporaryFolder()
  // `ulimit -f 0` forbids the child to write any file content, so the lock file can be created but
  // not filled. The shell receives the Node path as `$0` and the script as `$1`.
  const fullDisk = spawnSync('sh', [
    '-c',
    'ulimit -f 0; exec "$0" -e "$1"',
    process.execPath,
    acquiring(folder),
  ])
  expect(String(fullDisk.stderr)).toContain('EFBIG')
  expect(existsSync(desktopDataOperationLockPath(folder))).toBe(false)
})
