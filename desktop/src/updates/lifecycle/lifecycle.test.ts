/*
 * Drives the update lifecycle through a recording adapter, a simulated tray and a real state file.
 * The clock moves only when a test advances it, while file access and promises run for real, so
 * tests alternate between advancing time and waiting for a condition. Results are read from the
 * adapter's recorded calls, the tray labels and the file.
 */
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { recordingRuntime } from '../../../testing/recording-runtime.ts'
import type { DesktopTrayItem, DesktopUpdateAdapter } from '../../contracts/runtime.ts'
import { startDesktopUpdateLifecycle } from './lifecycle.ts'

const POLICY = { enabled: true, initialDelayMs: 60_000, intervalMs: 3_600_000, requestTimeoutMs: 15_000 }
const IDLE = 'Check for Updates…'
const AVAILABLE = 'Calvex Agent 2.1.0 Available'
/**
 * Matches the written file byte for byte, including the two-space indent and the final newline.
 */
const stateText = (version: string) => `{\n  "version": 3,\n  "lastNotifiedVersion": "${version}"\n}\n`

beforeEach(() => {
  // Only these two functions are faked. setImmediate has to stay real, because until() uses it to
  // let file access proceed.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  return () => vi.useRealTimers()
})

type Facts = Partial<
  Pick<DesktopUpdateAdapter, 'isPackaged' | 'canDownload' | 'currentVersion' | 'releaseChannel'>
>

/** Version 2.0.0 is installed, and 2.1.0 is published. */
function start({ enabled = true, state, ...facts }: Facts & { enabled?: boolean; state?: string } = {}) {
  // Without a state the folder is empty, as on a first start.
  const statePath = join(temporaryFolder(state ? { 'state.json': state } : {}), 'state.json')
  const installed = { isPackaged: true, canDownload: true, currentVersion: '2.0.0', statePath }
  const adapter = { ...recordingRuntime().updates, ...installed, ...facts }
  // Replaces the answer to later requests. Each call builds a new Response, since a body can be
  // read only once.
  const publish = (manifest: object) =>
    adapter.request.mockImplementation(async () => Response.json(manifest))
  publish({ version: '2.1.0' })

  // Like the real tray, it shows a label only as of the last refresh.
  const tray = new Map<DesktopTrayItem, string>()
  const lifecycle = startDesktopUpdateLifecycle({
    adapter,
    policy: { ...POLICY, enabled },
    locale: () => 'en',
    registerTrayItem(item) {
      const refresh = () => void tray.set(item, item.label())
      refresh()
      return { refresh, dispose: () => void tray.delete(item) }
    },
  })
  // Registered here so that a failing test also stops its timers and aborts its work.
  onTestFinished(() => lifecycle.dispose())
  return { adapter, lifecycle, publish, statePath, tray, labels: () => [...tray.values()] }
}

/** Lets real work go on while the clock stands still. */
async function until(condition: () => unknown): Promise<void> {
  while (!condition()) await nextTurn()
}

/** Waits for the background check that falls due, up to the arming of the next. */
async function backgroundCheck(afterMs: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(afterMs)
  await until(() => vi.getTimerCount() === 1)
}

/**
 * Stands for a request or download that ends only by being aborted. Without a signal it fails at
 * once instead of blocking the test.
 */
async function hang(signal: AbortSignal | null | undefined): Promise<never> {
  if (signal) await once(signal, 'abort')
  throw new Error('aborted')
}

test('checks on schedule, announces each version once, and keeps quiet about failures', async () => {
  const { adapter, publish, statePath, labels } = start()
  await vi.advanceTimersByTimeAsync(POLICY.initialDelayMs - 1)
  // One millisecond before the delay is over, nothing has been requested, and loading has not
  // created the missing file.
  expect([adapter.request.mock.calls, existsSync(statePath)]).toEqual([[], false])
  await backgroundCheck(1)
  await backgroundCheck(POLICY.intervalMs)
  // The third check fails. The label below still names 2.1.0, because a failed check leaves the
  // version found earlier in place.
  adapter.request.mockRejectedValueOnce(new Error('offline'))
  await backgroundCheck(POLICY.intervalMs)

  expect(adapter.request).toHaveBeenCalledTimes(3)
  expect(adapter.notify).toHaveBeenCalledExactlyOnceWith({
    title: 'Calvex Agent Update Available',
    body: 'Version 2.1.0 is ready to download. Open Calvex Agent to continue.',
  })
  expect([readFileSync(statePath, 'utf8'), permissions(statePath)]).toEqual([stateText('2.1.0'), 0o600])
  expect(labels()).toEqual([AVAILABLE])

  publish({ version: '2.2.0' })
  await backgroundCheck(POLICY.intervalMs)
  expect(adapter.notify).toHaveBeenCalledTimes(2)
  expect([adapter.confirmDownload.mock.calls, adapter.showManualCheckResult.mock.calls]).toEqual([[], []])
})

// The number is how many notifications follow. The first two files already name 2.1.0, so none
// does. The mixed file pairs version 3 with the earlier key, and the oversized one is padded to
// 4097 bytes, one above the limit, so both count as damage and 2.1.0 is announced again.
test.for([
  ['current', stateText('2.1.0'), 0],
  ['earlier', '{"version":2,"lastPromptedVersion":"2.1.0"}', 0],
  ['mixed', '{"version":3,"lastPromptedVersion":"2.1.0"}', 1],
  ['oversized', stateText('2.1.0').padEnd(4097), 1],
] as const)(
  'after a start with a %s state, the file is in the current format',
  async ([, state, announcements]) => {
    const { adapter, statePath } = start({ state })
    await backgroundCheck(POLICY.initialDelayMs)
    expect(adapter.notify).toHaveBeenCalledTimes(announcements)
    expect(readFileSync(statePath, 'utf8')).toBe(stateText('2.1.0'))
  },
)

test.for([{ isPackaged: false }, { enabled: false }])(
  'with %j it checks only when asked',
  async (options) => {
    const { adapter, lifecycle, publish } = start(options)
    // Older than the installed 2.0.0, so the result is up to date.
    publish({ version: '1.9.9' })
    // Far beyond the initial delay of one minute. The single request counted below is therefore
    // the manual one.
    await vi.advanceTimersByTimeAsync(2 * POLICY.intervalMs)
    await lifecycle.checkNow()
    expect(adapter.request).toHaveBeenCalledOnce()
    expect(adapter.showManualCheckResult).toHaveBeenCalledExactlyOnceWith({
      status: 'up-to-date',
      currentVersion: '2.0.0',
      latestVersion: '1.9.9',
    })
  },
)

test('an installation that cannot download is told of an update only when it asks', async () => {
  const { adapter, lifecycle, labels } = start({ canDownload: false })
  await backgroundCheck(POLICY.initialDelayMs)
  // The background check kept no version to offer, so this asks the server again and shows the
  // result rather than a download question.
  await lifecycle.checkNow()
  expect(adapter.showManualCheckResult.mock.calls).toMatchObject([[{ status: 'update-available' }]])
  expect([adapter.notify.mock.calls, adapter.confirmDownload.mock.calls, labels()]).toEqual([[], [], [IDLE]])
})

test('a declined update is offered again, and clicks share its download, whose failure is silent', async () => {
  const { adapter, lifecycle, publish, labels } = start()
  // The update is found but not accepted, and its version stays known for the next click.
  await lifecycle.checkNow()
  expect(labels()).toEqual([AVAILABLE])

  const sha256 = { 'a.exe': 'a'.repeat(64) }
  const download = Promise.withResolvers<void>()
  publish({ version: '2.1.0', sha256 })
  adapter.confirmDownload.mockResolvedValue(true)
  adapter.downloadAndOpen.mockReturnValue(download.promise)
  // Goes straight to the question, because the version is already known. The request comes after
  // the confirmation, as the second in total, and supplies the checksums passed to the download.
  const first = lifecycle.checkNow()
  await until(() => labels()[0] === 'Downloading Calvex Agent 2.1.0…')
  // The download is still pending, so this click joins the open flow and adds neither a request
  // nor a download.
  const second = lifecycle.checkNow()
  download.reject(new Error('disk full'))
  await Promise.all([first, second])

  expect(adapter.request).toHaveBeenCalledTimes(2)
  expect(adapter.downloadAndOpen.mock.calls).toEqual([['2.1.0', expect.any(AbortSignal), undefined, sha256]])
  expect([adapter.showManualCheckResult.mock.calls, labels()]).toEqual([[], [AVAILABLE]])
})

test('downloads nothing when the confirmed version has been replaced meanwhile', async () => {
  const { adapter, lifecycle, publish, labels } = start()
  // publish returns the mock, which is truthy, so this confirms 2.1.0 while the manifest moves on
  // to 2.2.0.
  adapter.confirmDownload.mockImplementation(async () => Boolean(publish({ version: '2.2.0' })))
  await lifecycle.checkNow()
  // The check after the confirmation finds 2.2.0 instead of 2.1.0 and stops. The label already
  // offers the newer version.
  expect([adapter.downloadAndOpen.mock.calls, labels()]).toEqual([[], ['Calvex Agent 2.2.0 Available']])
})

test('clicks share a request that hangs, which counts as failed after its time-out', async () => {
  const { adapter, lifecycle, labels } = start()
  adapter.request.mockImplementation((_url, { signal }) => hang(signal))
  const clicks = [lifecycle.checkNow(), lifecycle.checkNow()]
  await vi.advanceTimersByTimeAsync(POLICY.requestTimeoutMs - 1)
  // At 14,999 ms the request is still open. The next millisecond reaches the limit of 15,000.
  expect(labels()).toEqual(['Checking for Updates…'])
  await vi.advanceTimersByTimeAsync(1)
  await Promise.all(clicks)
  expect(adapter.request).toHaveBeenCalledOnce()
  // A single null reports the failure once for both clicks.
  expect([adapter.showManualCheckResult.mock.calls, labels()]).toEqual([[[null]], [IDLE]])
})

test.for(['request', 'confirmDownload', 'downloadAndOpen'] as const)(
  'disposal during %s leaves nothing behind',
  async (step) => {
    const { adapter, lifecycle, labels } = start()
    const answer = Promise.withResolvers<boolean>()
    // For this step the question stays open until after disposal. For the others it is accepted at
    // once, so that the flow can reach the download.
    adapter.confirmDownload.mockReturnValue(
      step === 'confirmDownload' ? answer.promise : Promise.resolve(true),
    )
    adapter.downloadAndOpen.mockImplementation((_version, signal) => hang(signal))
    if (step === 'request') adapter.request.mockImplementation((_url, { signal }) => hang(signal))

    const flow = lifecycle.checkNow()
    await until(() => adapter[step].mock.calls.length > 0)
    // Would hang in the confirmDownload case if disposal waited for the open question.
    await lifecycle.dispose()
    // A late yes must not start a download.
    answer.resolve(true)
    await flow
    expect(adapter.downloadAndOpen).toHaveBeenCalledTimes(step === 'downloadAndOpen' ? 1 : 0)
    // No timers remain, neither for polling nor for the request's time-out.
    expect([adapter.showManualCheckResult.mock.calls, labels(), vi.getTimerCount()]).toEqual([[], [], 0])
  },
)

test('a beta build offers the older stable edition, after the check of its own channel has ended', async () => {
  const { adapter, publish, tray, labels } = start({ releaseChannel: 'beta', currentVersion: '2.0.6-beta.1' })
  const betaManifest = Promise.withResolvers<Response>()
  publish({ version: '2.0.4' })
  // This answer is used first, so the beta check hangs while later requests get the stable
  // manifest.
  adapter.request.mockReturnValueOnce(betaManifest.promise)
  adapter.confirmDownload.mockResolvedValue(true)
  await vi.advanceTimersByTimeAsync(POLICY.initialDelayMs)

  // A Map keeps insertion order, and the stable item is registered second.
  const installing = [...tray.keys()][1]?.invoke()
  // Still one request: the stable check waits until the beta check has ended.
  expect(adapter.request).toHaveBeenCalledOnce()
  betaManifest.resolve(Response.json({ version: '2.0.6-beta.1', channel: 'beta' }))
  await installing
  expect(adapter.confirmDownload).toHaveBeenCalledExactlyOnceWith('2.0.4', 'stable')
  // The channel is passed because the build names its own. The checksums are undefined because the
  // manifest has none.
  expect(adapter.downloadAndOpen.mock.calls).toEqual([
    ['2.0.4', expect.any(AbortSignal), 'stable', undefined],
  ])
  // The stable result leaves the first label alone, since only a check of the build's own channel
  // changes the version offered there.
  expect(labels()).toEqual([IDLE, 'Install Stable Edition…'])
})
