/*
 * Checks the volume rules with stubbed queries, so that they run on any system, and then once
 * against the real Windows kernel. The stubs either describe one fixed volume or throw, which
 * covers the judgement, the wording and the handling of a failed query.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { requireWindows } from '../../../testing/wine.ts'
import {
  diagnoseWindowsVolumes,
  evaluateWindowsWorkspaceVolume,
  formatWindowsVolumeConcern,
} from './concerns.ts'

/**
 * Ignores the path it is asked about; the root is E:\ whatever the test passes.
 */
const volume = (fileSystem: string, driveType: number) => () => ({ root: 'E:\\', fileSystem, driveType })
const disconnected = () => {
  throw new Error('drive disconnected')
}

// Removable NTFS is the one case here that asks for confirmation. EXFAT on the same drive type is
// blocked, and its reason names the file system because that is judged first. For the allowed rows
// `toEqual` treats an undefined concern as absent.
test.for([
  ['NTFS', 3, 'allow', undefined],
  ['REFS', 3, 'allow', undefined],
  ['NTFS', 2, 'confirm', 'removable drives'],
  ['EXFAT', 2, 'block', 'EXFAT does not provide'],
  ['FAT32', 3, 'block', 'FAT32 does not provide'],
  ['NTFS', 4, 'block', 'network drives'],
  ['NTFS', 0, 'block', 'drive type 0 is not'],
] as const)('judges a workspace on %s of drive type %i: %s', ([fileSystem, driveType, action, reason]) => {
  expect(evaluateWindowsWorkspaceVolume('win32', 'E:\\work', volume(fileSystem, driveType))).toEqual({
    action,
    concern: reason && expect.objectContaining({ reason: expect.stringContaining(reason) }),
  })
})

test('blocks a volume that cannot be inspected, on Windows only', () => {
  expect(evaluateWindowsWorkspaceVolume('win32', 'E:\\work', disconnected).action).toBe('block')
  // Had the query been consulted here, its error would have turned into a block.
  expect(evaluateWindowsWorkspaceVolume('darwin', '/work', disconnected).action).toBe('allow')
  const concerns = diagnoseWindowsVolumes(
    'win32',
    [{ label: 'home', path: '\\\\nas\\team\\a' }],
    disconnected,
  )
  // With no answer from the query, the root is worked out from the path itself, here the network
  // share, and file system and drive type are left out.
  expect(concerns.map(formatWindowsVolumeConcern)).toEqual([
    'home: could not inspect the Windows volume (drive disconnected) (path=\\\\nas\\team\\a; root=\\\\nas\\team\\)',
  ])
})

// The first two entries differ only in letter case and become one. The third has the same path
// under another label, so it is reported and queried separately.
test('inspects each place once, whatever its letter case', () => {
  const query = vi.fn(volume('FAT32', 2))
  const paths = [
    { label: 'Tovu home', path: 'E:\\.tovu' },
    { label: 'Tovu home', path: 'e:\\.TOVU' },
    { label: 'desktop user data', path: 'E:\\.tovu' },
  ]
  expect(diagnoseWindowsVolumes('win32', paths, query).map(formatWindowsVolumeConcern)).toEqual([
    'Tovu home: FAT32 does not provide the NTFS-style ACL and junction behavior Calvex Agent relies on (path=E:\\.tovu; root=E:\\; fs=FAT32; driveType=2)',
    expect.stringMatching(/^desktop user data: /),
  ])
  expect(query).toHaveBeenCalledTimes(2)
})

// No query is passed, so the kernel binding itself is used. The path on C: need not exist, since
// its root is what gets inspected, and a healthy system drive yields no concern.
test('asks the Windows kernel about real drives', async (context) => {
  const windows = await requireWindows(context)
  const concerns = await windows.evaluate(
    join(import.meta.dirname, 'concerns.ts'),
    'diagnoseWindowsVolumes',
    'win32',
    [
      { label: 'system drive', path: 'C:\\not\\made\\yet' },
      { label: 'absent drive', path: 'Q:\\work' },
    ],
  )
  expect(concerns).toEqual([
    {
      label: 'absent drive',
      path: 'Q:\\work',
      root: 'Q:\\',
      reason: 'could not inspect the Windows volume (GetVolumeInformationW failed for Q:\\)',
    },
  ])
})
