import { fork, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createLaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { bootTestHost, testHostStart, withPlugin } from '../../../testing/host.ts'
import { send } from '../../../testing/http.ts'
import { outputPath } from '../../base/package-paths.ts'
import { succeeds } from '../../contracts/attempt.ts'
import { bindNativeRuntime, runtimeSnapshot } from '../bridge/native-binding.ts'
import type { MainProcessEnd } from '../channel/methods.ts'
import { processPort } from '../channel/process-port.ts'
import { HostRpc } from '../channel/rpc.ts'
import { serializeHostEnvironment } from './environment.ts'
import { startIsolatedDesktopHost } from './supervisor.ts'

const ENTRY = outputPath('host-process-entry.js')
const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name)
const WAIT = 30_000

it('runs in script mode, passes the window’s quit on, and leaves nothing behind when stopped', async () => {
  // Evaluated in the child, so it reports the environment that `spawnHost` set there and not the
  // test's own.
  const report = 'JSON.stringify([process.env.ELECTRON_RUN_AS_NODE, process.env.TOVU_DESKTOP_USER_DATA])'
  const host = await bootTestHost({ files: withPlugin(`ctx.desktopRuntime.refreshBranding(${report})`) })
  expect(host.runtime.refreshBranding).toHaveBeenCalledWith(JSON.stringify(['1', host.userDataDirectory]))
  await host.spec.requestQuit(3)
  await expect.poll(() => host.requestQuit.mock.calls, { timeout: WAIT }).toEqual([[3]])

  // Both calls must settle from a single shutdown. `onFailure` stays silent because `stopping` is
  // set before the child exits.
  await Promise.all([host.stop(), host.stop()])
  await expect(send(host.origin)).rejects.toMatchObject({ code: 'ECONNREFUSED' })
  expect([host.runtime.shells.size, host.runtime.trayItems.size, host.onFailure.mock.calls]).toEqual([
    0,
    0,
    [],
  ])
})

it('reports a Host that dies after its boot once, and still releases its window', async () => {
  // `invoke` is called here but runs in the child, which dies with the call unanswered. Closing
  // the channel rejects that call with the bare reason, while `onFailure` gets the longer text, as
  // `booted` is already true.
  const crash = `ctx.desktopRuntime.registerTrayItem({ id: 'crash', label: () => '', invoke: () => process.exit(9) })`
  const host = await bootTestHost({ files: withPlugin(crash) })
  const item = [...host.runtime.trayItems].find(({ id }) => id === 'crash')
  await expect(item?.invoke()).rejects.toThrow('Tovu Host exited (9)')
  await host.stop()
  expect(host.onFailure.mock.calls).toEqual([
    [new Error('Tovu Host exited (9); restart the application to reconnect')],
  ])
  expect(host.runtime.shells.size).toBe(0)
})

it.for([
  ['a plugin that fails', 'throw new Error("broken plugin")', 'broken plugin'],
  ['an exit', 'process.exit(4)', 'Tovu Host exited (4)'],
] as const)('fails the start, and reports nothing else, at %s during the boot', async ([, code, message]) => {
  // Until `booted` is set, an exit only rejects the start. Calling `onFailure` as well would
  // report one failure twice.
  const start = testHostStart({ files: withPlugin(code) })
  await expect(startIsolatedDesktopHost(start)).rejects.toThrow(message)
  expect([start.onFailure.mock.calls, start.runtime.shells.size]).toEqual([[], 0])
})

it('can be stopped while it boots', async () => {
  const start = testHostStart()
  const booting = startIsolatedDesktopHost(start).catch(String)
  // The start runs synchronously up to its boot call and has bound its `dispose` by then, so there
  // is already something to stop. Either the child refuses its own boot or it exits first, hence
  // the two messages.
  await start.stop()
  expect(await booting).toMatch(/Tovu Host (stopped during startup|exited)/)
  expect(start.onFailure).not.toHaveBeenCalled()
})

it('reports a child that cannot be started', async () => {
  const start = testHostStart()
  // A failed spawn leaves `pid` undefined. The supervisor then passes the error to `onFailure`
  // even before a boot, besides rejecting the start.
  const missing = { executable: fixture('missing') }
  await expect(startIsolatedDesktopHost(start, missing)).rejects.toThrow('Tovu Host failed to start: ')
  expect(start.onFailure).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: 'ENOENT' }))
})

it('kills a child that ignores the stop call and the terminate signal', async () => {
  const start = testHostStart()
  await startIsolatedDesktopHost(start, {
    entry: fixture('stubborn-host.js'),
    stopCallMs: 10,
    terminateMs: 10,
  })
  const pid = Number(start.runtime.openPath.mock.calls[0]?.[0])
  // Signal 0 delivers nothing and only tests whether the process exists.
  expect(succeeds(() => process.kill(pid, 0))).toBe(true)
  // The stop call and SIGTERM get 10 ms each. SIGKILL keeps its default wait of 5000 ms, which
  // ends as soon as the exit is seen.
  await start.stop()
  expect(succeeds(() => process.kill(pid, 0))).toBe(false)
})

it.for([
  { when: 'while it runs', cleanUp: 'undefined', stopFirst: false },
  {
    when: 'during a stop that hangs',
    cleanUp: 'new Promise(() => setInterval(() => {}, 1000))',
    stopFirst: true,
  },
])('ends itself when the main process is killed $when', async ({ cleanUp, stopFirst }) => {
  // The marker is written after the stderr line, so it also proves that writing to a broken pipe
  // did not cut the clean-up short. The hanging variant never settles, which leaves only the
  // orphan deadline to end the Host.
  const plugin = `ctx.effect(() => () => {
    process.stderr.write('nobody reads this')
    process.getBuiltinModule('fs').writeFileSync(process.env.TOVU_HOME + '/disposed', '')
    return ${cleanUp}
  })`
  const { host, runtime, rendererToken } = testHostStart({ files: withPlugin(plugin) })
  const parent = fork(fixture('main-process.js'), [ENTRY], {
    execArgv: [],
    stdio: ['ignore', 'pipe', 'inherit', 'ipc'],
  })
  onTestFinished(() => void parent.kill('SIGKILL'))
  const rpc: MainProcessEnd = new HostRpc(processPort(parent), 0)
  bindNativeRuntime(rpc, runtime)
  const boot = () =>
    rpc.call('boot', [{ ...host, launchEnvironmentLayers: [] }, runtimeSnapshot(runtime), rendererToken])
  const { pid } = await boot()
  // Killing the parent does not kill the Host, so a failed test has to end it separately.
  // `succeeds` absorbs the error when it is already gone.
  onTestFinished(() => void succeeds(() => process.kill(pid, 'SIGKILL')))
  await expect(boot()).rejects.toThrow('Tovu Host generation already started or stopped')
  expect(await rpc.call('status', [])).toEqual({ pid, services: { frRuntime: false, frOnboarding: false } })

  const disposed = () => existsSync(join(host.homeDir, 'disposed'))
  if (stopFirst) {
    // Not awaited, since the clean-up in this case never finishes. Waiting for the marker makes
    // sure that the kill lands in the middle of the stop.
    void rpc.call('stop', [])
    await vi.waitUntil(disposed, WAIT)
  }
  // Unread output would keep the pipe from ending, and `close` comes only after the parent's
  // stdout has ended as well as the parent itself.
  parent.stdout?.resume()
  parent.kill('SIGKILL')
  await once(parent, 'close')
  expect(disposed()).toBe(true)
})

it('refuses to run without a supervisor', () => {
  // `spawnSync` opens no IPC channel here, so `process.send` is undefined and the entry throws at
  // once.
  const { status, stderr } = spawnSync(process.execPath, [ENTRY], { encoding: 'utf8' })
  expect([status, stderr]).toEqual([1, expect.stringContaining('must be started by the Desktop supervisor')])
})

it('carries every variable over with its source, shadowed ones too', () => {
  const layers = [
    { source: 'process', values: { SHARED: 'shell', TOVU_HOME: '/home' } },
    { source: 'project-env', values: {} },
    { source: 'user-env', values: { SHARED: 'file', OWN: 'file' }, path: '/home/.env' },
  ] as const
  // Only the names are taken from the second argument, which is why its values can be empty.
  // `TOVU_HOME` is missing there and still comes back, because the function adds that name itself.
  // `SHARED` must return as `shell` in one layer and `file` in the other.
  expect(serializeHostEnvironment(createLaunchEnvironmentSnapshot(layers), { SHARED: '', OWN: '' })).toEqual(
    layers,
  )
})

it('boots without a log when its folder cannot be made', async () => {
  const start = testHostStart()
  // `logs` is a file, so no folder can be created beneath it.
  const logDirectory = join(temporaryFolder({ logs: 'a file' }), 'logs/host')
  await startIsolatedDesktopHost({ ...start, host: { ...start.host, logDirectory } })
  expect(start.runtime.shells.size).toBe(1)
})
