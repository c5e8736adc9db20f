/*
 * Gives temporary data folders the modes a copy could leave behind, runs `makeCopiedDataPrivate`
 * on them and compares every mode afterwards. The first test calls it directly and changes the
 * reported user id to cover foreign files. The second starts from a read-only folder, goes through
 * `runAsOwner`, and then checks that the sign-in memory is still refused.
 */
import { chmodSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { runAsOwner } from '../../../testing/ordinary-user.ts'
import { readDesktopLoginMemory, writeDesktopLoginMemory } from '../../account/login-memory.ts'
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

    // No file belongs to user -1, so the ownership check returns before any change and all four
    // modes stay.
    const user = vi.spyOn(process, 'getuid').mockReturnValue(-1)
    makeCopiedDataPrivate(data)
    expect(modes()).toEqual([file, folder, folder, file])
    user.mockRestore()
    makeCopiedDataPrivate(data)
    expect(modes()).toEqual([file, 0o700, 0o700, 0o600])
  },
)

test.skipIf(process.platform === 'win32')(
  'makes a read-only copy writable for its owner, but keeps its programs and trusts no sign-in that others could write',
  async () => {
    const data = temporaryFolder({ 'bin/program': '', 'profile-setup/state.json': '', 'private.json': '' })
    await writeDesktopLoginMemory(data, { userKey: 'alice' })
    const copied = {
      'bin/program': 0o555,
      'private.json': 0o400,
      'profile-setup/state.json': 0o444,
      'user-login/state.json': 0o466,
      bin: 0o555,
      'profile-setup': 0o055,
      '.': 0o555,
    }
    // The order of `copied` matters: with 0o055 the owner can no longer reach into
    // `profile-setup`, so its file has to be changed first.
    for (const [name, mode] of Object.entries(copied)) chmodSync(join(data, name), mode)

    runAsOwner(
      data,
      `import { makeCopiedDataPrivate } from ${JSON.stringify(import.meta.resolve('./copied-data.ts'))}
      makeCopiedDataPrivate(${JSON.stringify(data)})`,
    )
    // Adding the owner's bits turns 0o555 into 0o755 and 0o466 into 0o666. `profile-setup` goes
    // from 0o055 to 0o755, and the private pass then narrows it to 0o700.
    const modes = Object.keys(copied).map((name) => [name, permissions(join(data, name))])
    expect(Object.fromEntries(modes)).toEqual({
      'bin/program': 0o755,
      'private.json': 0o600,
      'profile-setup/state.json': 0o600,
      'user-login/state.json': 0o666,
      bin: 0o755,
      'profile-setup': 0o700,
      '.': 0o755,
    })
    expect(() => readDesktopLoginMemory(data)).toThrow('permissions must be 600')
  },
)
