/*
 * Tests the folder chooser and the volume verdict with mocked dialogs and a mocked drive. Each
 * case supplies the calls it expects, and the log and dialogs it leaves out fail the test when
 * they are reached.
 */
import type { MessageBoxOptions } from 'electron'
import { expect, test, vi } from 'vitest'
import { NativeWorkspaceAdmission, type NativeWorkspaceAdmissionOptions } from './workspace-admission.ts'

function admission(options: Partial<NativeWorkspaceAdmissionOptions>) {
  return new NativeWorkspaceAdmission({
    platform: 'win32',
    canPickDirectory: true,
    locale: () => 'en',
    logError: expect.unreachable,
    showMessageBox: () => expect.unreachable(),
    showOpenDialog: () => expect.unreachable(),
    ...options,
  })
}

test('concurrent requests share one chooser, which only Windows has', async () => {
  // Only the first dialog yields C:\work, so two equal answers prove that one dialog served both
  // calls. The null that follows proves that a new dialog opened and that a cancelled one counts
  // as no choice, even with a path in it.
  const showOpenDialog = vi
    .fn(async () => ({ canceled: true, filePaths: ['C:\\stale'] }))
    .mockResolvedValueOnce({ canceled: false, filePaths: ['C:\\work'] })
  const { pickDirectory } = admission({ showOpenDialog })
  expect(await Promise.all([pickDirectory(), pickDirectory()])).toEqual(['C:\\work', 'C:\\work'])
  expect(await pickDirectory()).toBeNull()
  await expect(admission({ platform: 'linux', canPickDirectory: false }).pickDirectory()).rejects.toThrow(
    'unavailable on linux',
  )
})

test.for([
  ['NTFS', 3, 0, true, undefined, undefined],
  ['NTFS', 2, 0, true, 'removable NTFS/ReFS drive', 'confirmed'],
  ['NTFS', 2, 1, false, 'removable NTFS/ReFS drive', 'cancelled'],
  ['EXFAT', 2, 0, false, 'EXFAT cannot safely host', 'blocked'],
  [undefined, 3, 0, false, 'This filesystem cannot safely host', 'blocked'],
] as const)(
  'judges %s on drive type %i, answered with %i',
  async ([fileSystem, driveType, response, admitted, message, decision]) => {
    const logError = vi.fn()
    const showMessageBox = vi.fn(async (_box: MessageBoxOptions) => ({ response }))
    // For the row without a file system the query throws, and the expected outcome is a block, not
    // a rejection.
    const volumeQuery = () => ({
      root: 'E:\\',
      fileSystem: fileSystem ?? expect.unreachable('unplugged'),
      driveType,
    })
    expect(await admission({ logError, showMessageBox, volumeQuery }).validateDirectory('E:\\work')).toBe(
      admitted,
    )
    // An admitted fixed drive expects undefined twice: no box and no log line.
    expect(showMessageBox.mock.lastCall?.[0].message).toEqual(message && expect.stringContaining(message))
    expect(logError.mock.lastCall?.[0]).toBe(
      decision && `workspace volume decision=${decision} path=E:\\work`,
    )
  },
)
