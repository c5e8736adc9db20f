import type { Fault } from 'stand-in-services/local-service'
import { expect, test, vi } from 'vitest'
import { useReleaseStorage } from '../../../testing/release-storage.ts'
import { assertDesktopInstallationId } from '../installation-id.ts'
import {
  checkForDesktopUpdate,
  desktopVersionRequestHeaders,
  type UpdateCheckOptions,
} from './version-check.ts'

const check = (options?: Partial<UpdateCheckOptions>) =>
  checkForDesktopUpdate({ currentVersion: '2.9.9', channel: 'stable', ...options })
/**
 * Trailing spaces are valid JSON, so the size changes and the meaning does not. A size of 0 leaves
 * the text unpadded.
 */
const manifestOfSize = (bytes: number) => '{"version":"3.0.0"}'.padEnd(bytes)

test('finds a newer version with one request that says who is asking', async () => {
  const storage = await useReleaseStorage()
  // As text "2.10.0" sorts before "2.9.9", so this passes only if the parts are compared as
  // numbers.
  storage.publish('2.10.0')
  const installationId = assertDesktopInstallationId(crypto.randomUUID())

  expect(await check({ installationId })).toMatchObject({
    status: 'update-available',
    currentVersion: '2.9.9',
    latestVersion: '2.10.0',
    sha256: { 'CalvexAgent-x64-Setup.exe': expect.any(String) },
  })
  expect(storage.requests.map(({ headers }) => headers)).toMatchObject([
    {
      accept: 'application/json',
      'cache-control': 'no-cache',
      'x-tovu-desktop-channel': 'stable',
      'x-tovu-desktop-version': '2.9.9',
      'x-tovu-desktop-installation-id': installationId,
    },
  ])
})

const beta = { currentVersion: '2.0.6-beta.1', currentChannel: 'beta' } as const

// Build metadata does not make a version differ, even where a downgrade is allowed. 2.0.4 is older
// than 2.0.6-beta.1 and is offered only with `allowDowngrade`. The last manifest declares no
// channel, which counts as stable, so a beta check refuses it.
test.for<[object, Partial<UpdateCheckOptions>, string | undefined]>([
  [{ version: '2.9.9+release' }, { allowDowngrade: true }, 'up-to-date'],
  [{ version: '2.0.4' }, beta, 'up-to-date'],
  [{ version: '2.0.4' }, { ...beta, allowDowngrade: true }, 'update-available'],
  [{ version: '2.0.6-beta.2', channel: 'beta' }, { ...beta, channel: 'beta' }, 'update-available'],
  [{ version: '2.0.6-beta.2' }, { ...beta, channel: 'beta' }, undefined],
])('judges %j for %j as %s', async ([json, options, status]) => {
  const storage = await useReleaseStorage()
  storage.fail({ json })
  expect((await check(options))?.status).toBe(status)
})

test('gives no result for an answer that is not a sound manifest of the channel', async () => {
  const storage = await useReleaseStorage()
  storage.publish('3.0.0')
  const manifests = [
    ...['v3.0.0', '3.0.0-rc.1', '3.0.0-beta.1', 3].map((version) => ({ version })),
    ...['beta', null].map((channel) => ({ version: '3.0.0', channel })),
    ...[null, { 'a.exe': 'short' }].map((sha256) => ({ version: '3.0.0', sha256 })),
    [],
  ]
  // The byte 0xff is invalid UTF-8. The chunked answer states no length in advance, so its size
  // shows only while it is read. The 503 carries a sound manifest, which must not count.
  const faults: Fault[] = [
    ...manifests.map((json) => ({ json })),
    { body: '{' },
    { body: Buffer.from('{"version":"3.0.0","note":"\xff"}', 'latin1') },
    { body: manifestOfSize(4097) },
    { body: manifestOfSize(4097), headers: { 'transfer-encoding': 'chunked' } },
    { status: 503, body: manifestOfSize(0) },
    { status: 302, headers: { location: 'release.json' } },
    'drop',
  ]
  for (const fault of faults) {
    // The fault lasts for one request, and 3.0.0 is published behind it, so a silent retry would
    // find an update and fail the test.
    storage.fail(fault, { times: 1 })
    expect(await check(), JSON.stringify(fault)).toBeUndefined()
  }
  // Exactly 4096 bytes still pass, while 4097 were refused above.
  storage.fail({ body: manifestOfSize(4096) })
  expect(await check()).toMatchObject({ status: 'update-available' })
})

test('asks nothing for a version outside its channel, or over plain HTTP', async () => {
  await useReleaseStorage()
  const request = vi.fn(fetch)
  // No `currentChannel` is given here, so the beta version is judged as a stable one.
  await check({ request, currentVersion: '2.0.6-beta.1' })
  vi.stubEnv('DESKTOP_RELEASE_BASE', 'http://releases.example.invalid')
  await check({ request })
  expect(request).not.toHaveBeenCalled()
})

test('sends no version or id that is not canonical', () => {
  expect(() => desktopVersionRequestHeaders(undefined, '2.0.0-beta.1')).toThrow('canonical stable SemVer')
  expect(() => desktopVersionRequestHeaders(undefined, '2.0.0-rc.1', 'beta')).toThrow('canonical SemVer')
  expect(() => desktopVersionRequestHeaders('not-a-uuid')).toThrow('UUID v4')
})
