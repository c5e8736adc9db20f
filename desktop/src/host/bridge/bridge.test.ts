/*
 * Tests both ends of the Host bridge in one process, with a recording native runtime on one port
 * and the Host's proxy on the other. A test calls the proxy and looks at what reached the native
 * side, or takes an object that arrived there and invokes it to see the callback run in the Host.
 * Each test builds its own pair, and the hook after it restores timers and spies.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { portPair } from '../../../testing/port-pair.ts'
import { recordingRuntime } from '../../../testing/recording-runtime.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopShellSpec } from '../../contracts/runtime.ts'
import { HOST_CALL_TIMEOUT_MS } from '../channel/methods.ts'
import { HostRpc } from '../channel/rpc.ts'
import { createHostRuntime } from './host-runtime.ts'
import { bindNativeRuntime, runtimeSnapshot } from './native-binding.ts'

/**
 * The proxy gets its fixed facts from a snapshot of the same native runtime that answers its
 * calls. Writes to stderr are swallowed and recorded, so a test can check reported failures.
 * `labels` reads the tray anew at each call.
 */
function bridge() {
  const [mainPort, hostPort] = portPair()
  const native = recordingRuntime()
  const release = bindNativeRuntime(new HostRpc(mainPort, HOST_CALL_TIMEOUT_MS), native)
  const proxy = createHostRuntime(new HostRpc(hostPort, HOST_CALL_TIMEOUT_MS), runtimeSnapshot(native))
  const errors = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  const labels = () => [...native.trayItems].map((item) => item.label())
  return { native, proxy, release, errors, labels }
}

function shellSpec(
  readLocalePreference: () => DesktopLocale | undefined = () => undefined,
): DesktopShellSpec {
  return {
    ...{ mode: 'advanced', material: 'off', width: 800, height: 600, minWidth: 640, minHeight: 480 },
    ...{ url: 'page', authenticationUrl: 'exchange', rendererAccessHeader: { name: 'name', value: 'token' } },
    ...{
      productName: 'P',
      windowTitle: 'P',
      iconPath: 'icon',
      trayIcons: { templatePath: 't', bluePath: 'b' },
    },
    readLocalePreference,
    readThemeSource: () => 'dark',
    requestQuit: vi.fn(),
  }
}

afterEach(() => {
  // One test fakes setTimeout; left in place, that would stall timers in the tests after it.
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('hands over the shell and the tray in the language stored at the end of the boot', async () => {
  const { native, proxy, labels } = bridge()
  let stored: DesktopLocale | undefined
  const spec = shellSpec(() => stored)
  // The label returns the proxy's locale, so the text on the native side shows which locale was in
  // force when the item was last published.
  proxy.registerTrayItem({ group: 'tools', order: 1, label: () => proxy.locale, invoke() {} })
  const dispose = proxy.schedule(spec)
  // Set after schedule has already sent its preferences, so 'zh' can arrive only if mountScheduled
  // reads them again.
  stored = 'zh'
  await proxy.mountScheduled()

  const [shell] = native.shells
  expect(shell).toMatchObject({ url: 'page', rendererAccessHeader: spec.rendererAccessHeader })
  expect([shell?.readLocalePreference(), shell?.readThemeSource(), labels()]).toEqual(['zh', 'dark', ['zh']])
  await shell?.requestQuit(7)
  expect(spec.requestQuit).toHaveBeenCalledWith(7)

  // Clearing the preference falls back to the snapshot's locale, which is why the label ends as
  // 'en'.
  proxy.setLocalePreference(undefined)
  await dispose()
  expect(native.setLocalePreference).toHaveBeenCalledWith(undefined)
  expect([labels(), native.shells.size]).toEqual([['en'], 0])
})

it('fails the boot when the native side refuses the shell', async () => {
  const { native, proxy } = bridge()
  native.schedule.mockImplementation(() => {
    throw new Error('already scheduled')
  })
  // schedule returns without waiting for an answer, so the refusal can surface only in
  // mountScheduled.
  proxy.schedule(shellSpec())
  await expect(proxy.mountScheduled()).rejects.toThrow('already scheduled')
})

it('runs the chosen submenu entry in the Host, and keeps a disposed item away', async () => {
  const { native, proxy, labels } = bridge()
  const chosen: string[] = []
  const submenu = () =>
    ['a', 'b'].map((name) => ({
      label: () => name,
      checked: () => name === 'a',
      invoke: () => void chosen.push(name),
    }))
  const registration = proxy.registerTrayItem({
    group: 'profiles',
    order: 1,
    label: () => 'P',
    invoke() {},
    submenu,
  })
  await proxy.mountScheduled()

  const entries = [...native.trayItems][0]?.submenu?.() ?? []
  expect(entries.map((entry) => entry.checked?.())).toEqual([true, false])
  // The second entry must run the second callback: 'b' is recorded and 'a' is not.
  await entries[1]?.invoke()
  expect(chosen).toEqual(['b'])

  registration.dispose()
  // A refresh after the disposal must send nothing, or it would publish the withdrawn item again.
  registration.refresh()
  // dispose gives no promise to wait for, so the answer to a later call marks the point at which
  // the withdrawal has arrived.
  await proxy.openPath('a call that follows them')
  expect(labels()).toEqual([])
})

it('releases what a Host that ended left behind', async () => {
  const { native, proxy, release } = bridge()
  proxy.schedule(shellSpec())
  proxy.registerTrayItem({ group: 'tools', order: 1, label: () => 'T', invoke() {} })
  await proxy.mountScheduled()
  await release()
  expect([native.shells.size, native.trayItems.size]).toEqual([0, 0])
  // The release also takes the native handlers off the channel, so a late call is refused instead
  // of reaching the runtime.
  await expect(proxy.openPath('x')).rejects.toThrow('Unknown Host operation')
})

it('waits for the user as long as it takes', async () => {
  const { native, proxy } = bridge()
  const user = Promise.withResolvers<void>()
  native.validateDirectory.mockReturnValue(user.promise.then(() => true))
  proxy.registerTrayItem({ group: 'tools', order: 1, label: () => 'T', invoke: () => user.promise })
  await proxy.mountScheduled()

  // Only setTimeout is faked, so that other scheduling, which the messages may need, goes on as
  // usual.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const answers = Promise.all([proxy.validateDirectory('D:\\'), [...native.trayItems][0]?.invoke()])
  // Ten time limits pass before the user answers. If the ordinary limit applied to either call, it
  // would have run out long before.
  await vi.advanceTimersByTimeAsync(10 * HOST_CALL_TIMEOUT_MS)
  user.resolve()
  expect(await answers).toEqual([true, undefined])
})

it('acknowledges a user switch before it runs, and reports its failure without the login token', async () => {
  const { native, proxy, errors } = bridge()
  native.switchUser.mockRejectedValue(
    new Error('loading http://127.0.0.1:1/?tovu-desktop-login-token=s3cret failed'),
  )
  // Resolves although the native switch rejects, because the acknowledgement comes first; the
  // failure shows up later, on stderr.
  await proxy.switchUser()
  expect(native.switchUser).not.toHaveBeenCalled()

  await vi.waitUntil(() => errors.mock.calls.length)
  // The proxy sends null for a missing session, and the native side must get undefined again.
  expect(native.switchUser).toHaveBeenCalledWith(undefined)
  expect(errors).toHaveBeenCalledWith('loading http://127.0.0.1:1/?tovu-desktop-login-token=**** failed\n')
})

it('lets the profile window submit again after a failure, and not after a success', async () => {
  const { native, proxy } = bridge()
  // Only the first submission fails; after that the mock returns undefined, which counts as
  // success.
  proxy.openProfileCreateWindow({ onSubmit: vi.fn().mockRejectedValueOnce(new Error('taken')) })
  // The request crosses the channel first, so the native call is not there yet when the proxy
  // returns.
  const window = await vi.waitUntil(() => native.openProfileCreateWindow.mock.calls[0]?.[0])
  await expect(window.onSubmit('a')).rejects.toThrow('taken')
  await window.onSubmit('b')
  // The success of 'b' removed the submit handler, so a third attempt finds no operation.
  await expect(window.onSubmit('c')).rejects.toThrow('Unknown Host operation')
})

it('relays the first 4097 bytes of an update answer unchanged, and cancels the rest', async () => {
  const { native, proxy } = bridge()
  const cancel = vi.fn()
  // Chunks of 1000 bytes do not divide 4097: four give 4000, so the fifth has to be cut after 97
  // bytes. The byte 0xff is never valid in UTF-8, so a relay that passed the body as text would
  // change it.
  const endless = new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.alloc(1000, 0xff)), cancel })
  native.updates.request.mockResolvedValueOnce(
    new Response(endless, { status: 206, headers: { etag: 'v1' } }),
  )
  native.updates.request.mockResolvedValueOnce(new Response(null, { status: 304 }))

  const answer = await proxy.updates.request('https://releases.test/', {
    headers: { accept: 'x' },
    redirect: 'error',
  })
  expect([answer.status, answer.headers.get('etag')]).toEqual([206, 'v1'])
  expect(Buffer.from(await answer.arrayBuffer())).toEqual(Buffer.alloc(4097, 0xff))
  expect(cancel).toHaveBeenCalled()
  expect(native.updates.request.mock.calls[0]?.[1]).toMatchObject({
    headers: [['accept', 'x']],
    redirect: 'error',
  })
  // A Response with status 304 may not be constructed with a body, so the relay has to keep a
  // missing body missing.
  expect((await proxy.updates.request('https://releases.test/', {})).status).toBe(304)
})
