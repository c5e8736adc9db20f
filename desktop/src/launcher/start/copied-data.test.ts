import { chmodSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { makeCopiedDataPrivate } from './copied-data.ts'

test.each([
  [0o755, 0o644],
  [0o777, 0o666],
  [0o500, 0o400],
])(
  'makes state private again that was copied as %o and %o, but nothing linked or foreign',
  (folder, file) => {
    const data = temporaryFolder({ 'profile-setup/key/state.json': '', elsewhere: '' })
    symlinkSync('../elsewhere', join(data, 'profile-setup/link'))
    for (const name of ['elsewhere', 'profile-setup/key/state.json']) chmodSync(join(data, name), file)
    for (const name of ['profile-setup/key', 'profile-setup']) chmodSync(join(data, name), folder)
    const modes = () =>
      ['elsewhere', 'profile-setup', 'profile-setup/key', 'profile-setup/key/state.json'].map((name) =>
        permissions(join(data, name)),
      )

    const user = vi.spyOn(process, 'getuid').mockReturnValue(-1)
    makeCopiedDataPrivate(data)
    expect(modes()).toEqual([file, folder, folder, file])
    user.mockRestore()
    makeCopiedDataPrivate(data)
    expect(modes()).toEqual([file, 0o700, 0o700, 0o600])
  },
)
