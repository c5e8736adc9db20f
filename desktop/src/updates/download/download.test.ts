/*
 * Runs downloads against a local release storage and checks the two promises of
 * downloadDesktopUpdate: success leaves the new installer under the expected name, and failure
 * leaves the previous file alone in its folder. setUp publishes an installer, puts a file with the
 * text 'previous' at the destination and returns helpers bound to both. The failure tests make the
 * storage or the request function misbehave, compare the error code and then call expectUntouched.
 * The time-out test brings its own server and moves a fake clock.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { diskImage, windowsInstaller } from 'stand-in-services/installers'
import type { Fault } from 'stand-in-services/local-service'
import { Agent } from 'undici'
import { expect, onTestFinished, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { serve } from '../../../testing/http.ts'
import { useReleaseStorage } from '../../../testing/release-storage.ts'
import type { DesktopDownloadPlatform } from '../../contracts/updates.ts'
import { checkForDesktopUpdate } from '../check/version-check.ts'
import { desktopUpdateFilename } from './artifact.ts'
import { type DownloadDesktopUpdateOptions, downloadDesktopUpdate } from './download.ts'

/**
 * Build metadata leaves the version on the stable channel, and the plus sign must reach the
 * request header unchanged.
 */
const version = '2.1.0+build'

async function setUp(platform: DesktopDownloadPlatform = 'win32') {
  const storage = await useReleaseStorage()
  const installer = storage.publish(version)[platform]
  const name = desktopUpdateFilename(platform, version)
  const folder = temporaryFolder({ [name]: 'previous' })
  const destinationPath = join(folder, name)
  // Options given by a test come last, so they override the defaults, `request` included.
  const download = (options?: Partial<DownloadDesktopUpdateOptions>) =>
    downloadDesktopUpdate({ platform, version, destinationPath, request: fetch, ...options })
  const expectUntouched = () => {
    // The listing also proves that no partial file was left beside the previous installer.
    expect(readdirSync(folder)).toEqual([name])
    expect(readFileSync(destinationPath, 'utf8')).toBe('previous')
  }
  return { storage, installer, folder, destinationPath, download, expectUntouched }
}

test.for([
  ['win32', 'CalvexAgent-windows.exe'],
  ['darwin', 'CalvexAgent-mac.dmg'],
] as const)('replaces the previous %s installer with a private %s', async ([platform, name]) => {
  const { storage, installer, folder, download } = await setUp(platform)
  // Has the form of a partial file whose owner is process 999999999. That process is not expected
  // to run, so the download must clear the file away, and the listing below has one name only.
  writeFileSync(join(folder, `.${name}.999999999.${randomUUID()}.partial`), 'left by a killed process')
  const onProgress = vi.fn()
  const path = await download({ onProgress })

  expect(path).toBe(join(folder, name))
  expect([readdirSync(folder), readFileSync(path), permissions(path)]).toEqual([[name], installer, 0o600])
  expect(onProgress).toHaveBeenLastCalledWith({ received: installer.length, total: installer.length })
  expect(storage.requests).toMatchObject([
    { headers: { 'x-tovu-desktop-channel': 'stable', 'x-tovu-desktop-target-version': version } },
  ])
})

/**
 * Zeroes a single byte: at 0 it spoils the DOS signature, at 0x40 the PE signature, while the rest
 * of the installer stays as it was.
 */
const cleared = (position: number) => windowsInstaller('').fill(0, position, position + 1)

// The declared 1073741825 bytes are one more than the limit. The body cut short fails while it is
// being read, so its TypeError comes through without a code. The file of 0x42 bytes passes the
// minimum of 64, but holds only two bytes of the PE signature at 0x40.
test.for<[string, Fault, object, DesktopDownloadPlatform?]>([
  ['an error status', { status: 503 }, { code: 'http-status', status: 503 }],
  ['an empty body', {}, { code: 'empty-body' }],
  ['a dropped connection', 'drop', { code: 'network' }],
  ['more than 1 GiB', { headers: { 'content-length': '1073741825' } }, { code: 'response-too-large' }],
  [
    'a body cut short',
    { body: windowsInstaller(''), headers: { 'content-length': '9999', connection: 'close' } },
    { name: 'TypeError' },
  ],
  ['no DOS header', { body: cleared(0) }, { code: 'invalid-artifact' }],
  ['no PE signature', { body: cleared(0x40) }, { code: 'invalid-artifact' }],
  [
    'a PE header past the end',
    { body: windowsInstaller('').subarray(0, 0x42) },
    { code: 'invalid-artifact' },
  ],
  ['a truncated disk image', { body: diskImage('').subarray(0, -1) }, { code: 'invalid-artifact' }, 'darwin'],
  ['endless redirects', { status: 302, headers: { location: 'again' } }, { code: 'network' }],
])('keeps the previous installer after %s', async ([, fault, error, platform]) => {
  // Rows without a platform pass undefined, which setUp's default turns into win32.
  const { storage, download, expectUntouched } = await setUp(platform)
  storage.fail(fault)
  await expect(download()).rejects.toMatchObject(error)
  expectUntouched()
})

test('stops an undeclared body before the chunk that would pass 1 GiB', async () => {
  const { installer, download, expectUntouched } = await setUp()
  // A Response made from a stream has no content-length, so only the running count in
  // writeInstaller can stop it. The first chunk is within the limit. Together with the second it
  // is over, and that chunk is refused before it is written.
  const body = new ReadableStream({
    start(controller) {
      controller.enqueue(installer)
      controller.enqueue(new Uint8Array(1024 ** 3))
    },
  })
  const request = async () => new Response(body)
  await expect(download({ request })).rejects.toMatchObject({ code: 'response-too-large' })
  expectUntouched()
})

test("accepts only the installer that has the manifest's digest", async () => {
  const { storage, installer, download, expectUntouched } = await setUp()
  // Takes the digest the way the application gets it, through the manifest; 2.0.0 is simply older
  // than the published version.
  const { sha256 } = (await checkForDesktopUpdate({ currentVersion: '2.0.0', channel: 'stable' })) ?? {}
  // The forged file is built like a real installer, so it passes the container check and the
  // digest has to refuse it.
  storage.fail({ body: windowsInstaller('forged') }, { times: 1 })
  await expect(download({ sha256 })).rejects.toMatchObject({ code: 'invalid-artifact' })
  expectUntouched()
  expect(readFileSync(await download({ sha256 }))).toEqual(installer)
})

test('follows redirects, but never asks over plain HTTP', async () => {
  const { storage, installer, download } = await setUp()
  const request = vi.fn(fetch)
  // A relative location, which is resolved against the address that gave it.
  storage.fail({ status: 307, headers: { location: '?moved' } }, { times: 1 })
  expect(readFileSync(await download({ request }))).toEqual(installer)

  storage.fail({ status: 302, headers: { location: 'http://mirror.example.invalid/a.exe' } })
  await expect(download({ request })).rejects.toMatchObject({ code: 'network' })
  vi.stubEnv('DESKTOP_RELEASE_BASE', 'http://releases.example.invalid')
  await expect(download({ request })).rejects.toMatchObject({ code: 'network' })
  // The first download asks twice, for the redirect and for its target. The second asks once, as
  // its plain HTTP target is refused before a request. The third starts from a plain HTTP address
  // and never asks: 2 + 1 + 0 = 3.
  expect([request.mock.calls.length, storage.requests.length]).toEqual([3, 3])
})

test('reports a cancellation as such, while it waits for the answer and in the middle of the body', async () => {
  const { storage, download, expectUntouched } = await setUp()
  const [waiting, reading] = [new AbortController(), new AbortController()]
  storage.fail('hang', { times: 1 })
  const unanswered = download({ signal: waiting.signal })
  // Waits until the request has arrived; an earlier abort would not test the wait for an answer.
  await expect.poll(() => storage.requests, { timeout: 30_000 }).toHaveLength(1)
  // The reason is a string and not an AbortError, so the cancellation has to be recognised by the
  // signal itself.
  waiting.abort('any reason')
  await expect(unanswered).rejects.toMatchObject({ code: 'aborted' })

  // Aborts from within the first progress call. writeInstaller looks at the signal again right
  // after it, so this works even if the whole body comes in one chunk.
  const begun = download({ signal: reading.signal, onProgress: () => reading.abort() })
  await expect(begun).rejects.toMatchObject({ code: 'aborted' })
  expectUntouched()
})

test('gives up on a server once it has been silent for ten minutes', async () => {
  const { download, expectUntouched } = await setUp()
  const { server, origin } = await serve()
  vi.stubEnv('DESKTOP_RELEASE_BASE', origin)
  // Other timers and the network stay real, so the server still answers while the test moves the
  // deadline's clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000)
  // Like the platform's request, and unlike `fetch` by itself, this one waits for ever.
  const patience = { dispatcher: new Agent({ headersTimeout: 0, bodyTimeout: 0 }) }
  const request = (url: string, init: RequestInit) => fetch(url, { ...init, ...patience })

  // With 0 parts the server never answers and the download fails after 9 + 1 minutes. With 2
  // parts, 9 + 9 + 9 minutes pass without failure, because each part starts the ten minutes
  // afresh.
  for (const parts of [0, 2]) {
    const [onProgress, onEnd] = [vi.fn(), vi.fn()]
    // Listens before the download starts, so that the request event cannot be missed.
    const asked = once(server, 'request')
    // The handler is attached at once, because the rejection arrives while the test is still
    // moving the clock.
    const ended = download({ request, onProgress }).catch((cause) => cause)
    ended.then(onEnd)
    const [, answer] = await asked
    for (let part = 0; part < parts; part++) {
      await minutes(9)
      // The part travels over a real connection. Moving the clock before its progress call would
      // count the next minutes against the old deadline.
      const received = new Promise((resolve) => onProgress.mockImplementationOnce(resolve))
      answer.write('part')
      await received
    }
    await minutes(9)
    expect(onEnd).not.toHaveBeenCalled()
    await minutes(1)
    expect(await ended).toMatchObject({ code: 'network' })
    expectUntouched()
  }
})

test('refuses a bad version or destination without a request', async () => {
  const { storage, folder, destinationPath, download } = await setUp()
  // The first link makes a folder that is reached through a link, the second a link to a regular
  // file. Both would pass if links were followed.
  symlinkSync(folder, join(folder, 'linked'))
  symlinkSync(destinationPath, join(folder, 'link.exe'))
  mkdirSync(join(folder, 'folder.exe'))
  const paths = ['linked/a.exe', 'link.exe', 'folder.exe', 'other.dmg', 'a\n.exe'].map((name) =>
    join(folder, name),
  )
  // '2.8.0-beta.1' is a proper version, but download() uses the stable channel unless told
  // otherwise.
  for (const options of [
    ...['../2.8.0', 'v2.8.0', '2.8.0-beta.1'].map((version) => ({ version })),
    ...['relative.exe', ...paths].map((destinationPath) => ({ destinationPath })),
  ])
    await expect(download(options), JSON.stringify(options)).rejects.toMatchObject({
      code: 'invalid-options',
    })
  expect(() => desktopUpdateFilename('linux', version)).toThrow('Unsupported update download platform: linux')
  expect(storage.requests).toEqual([])
})
