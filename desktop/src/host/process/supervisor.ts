// The main process's half of the isolated Host: it starts, boots and stops the child.
import { type ChildProcess, spawn } from 'node:child_process'
import { outputPath } from '../../base/package-paths.ts'
import { withScriptMode } from '../../base/script-mode.ts'
import { Deadline } from '../../base/timer.ts'
import { onceAsync } from '../../contracts/single-run.ts'
import { bindNativeRuntime, runtimeSnapshot } from '../bridge/native-binding.ts'
import { afterAcknowledging } from '../bridge/report-failure.ts'
import { HOST_CALL_TIMEOUT_MS, type MainProcessEnd } from '../channel/methods.ts'
import { processPort } from '../channel/process-port.ts'
import { HostRpc } from '../channel/rpc.ts'
import type { DesktopHostStart } from '../options.ts'
import { serializeHostEnvironment } from './environment.ts'
import { watchOrphan } from './orphan.ts'

export interface HostProgram {
  readonly executable: string
  readonly entry: string
  /** How long the child gets to answer the stop call, and to die of each signal. */
  readonly stopCallMs: number
  readonly terminateMs: number
  readonly killMs: number
}

const HOST_PROGRAM: HostProgram = {
  executable: process.execPath,
  entry: outputPath('host-process-entry.js'),
  stopCallMs: 3000,
  // A blocked Host never gets to its signal handler. It must be dead within the launcher's five seconds.
  terminateMs: 1000,
  killMs: 5000,
}

/** Resolves once the window may be mounted. A failed boot rejects after the child has been stopped. */
export async function startIsolatedDesktopHost(
  start: DesktopHostStart,
  overrides: Partial<HostProgram> = {},
): Promise<void> {
  const program = { ...HOST_PROGRAM, ...overrides }
  const child = spawnHost(program, start.host.userDataDirectory)
  const rpc: MainProcessEnd = new HostRpc(processPort(child), HOST_CALL_TIMEOUT_MS)
  const releaseNative = bindNativeRuntime(rpc, start.runtime)
  rpc.handle('certificate', () => start.prepareCertificate())
  rpc.handle('quit', ([code]) => afterAcknowledging(() => start.requestQuit(code)))

  let booted = false
  let stopping = false
  let exited = false
  const exit = Promise.withResolvers<void>()
  // A second quit request ends this process at once, without waiting for the Host.
  const leaveBehind = () => child.pid && watchOrphan(program.executable, child.pid)
  process.once('exit', leaveBehind)

  function ended(reason: string, failure: Error | undefined): void {
    if (exited) return
    exited = true
    process.off('exit', leaveBehind)
    rpc.close(reason)
    exit.resolve()
    if (failure && !stopping) start.onFailure(failure)
  }
  child.once('exit', (code) => {
    const reason = `Tovu Host exited (${code})`
    ended(reason, booted ? new Error(`${reason}; restart the application to reconnect`) : undefined)
  })
  child.on('error', (error) => {
    // A signal that could not be sent is reported here too, and that child is anything but gone.
    if (child.pid === undefined) ended(`Tovu Host failed to start: ${error.message}`, error)
  })

  const stop = onceAsync(async () => {
    stopping = true
    if (!exited) await rpc.call('stop', [], { timeoutMs: program.stopCallMs }).catch(() => {})
    for (const [signal, waitMs] of [
      ['SIGTERM', program.terminateMs],
      ['SIGKILL', program.killMs],
    ] as const) {
      if (exited) break
      child.kill(signal)
      const overdue = Promise.withResolvers<void>()
      new Deadline().start(waitMs, overdue.resolve)
      await Promise.race([exit.promise, overdue.promise])
    }
    if (!exited) throw new Error('Tovu Host termination was not confirmed')
    // Releasing a window whose mount failed repeats that failure. The start has heard of it already, and would
    // take it for a Host that did not stop: no rollback in the Recovery Assistant, and no relaunch.
    await releaseNative().catch(() => {})
  })

  try {
    // Bound first, so that the start can stop a Host that is still booting.
    start.bindHost({ fiber: { dispose: stop } })
    const { desktopLaunchEnvironment, ...options } = start.host
    const launchEnvironmentLayers = serializeHostEnvironment(desktopLaunchEnvironment)
    // No window has applied a language yet. The Host starts from the system's, and returns to it.
    start.runtime.setLocalePreference(undefined)
    await rpc.call('boot', [
      { ...options, launchEnvironmentLayers },
      runtimeSnapshot(start.runtime),
      start.rendererToken,
    ])
    booted = true
  } catch (cause) {
    await stop()
    throw cause
  }
}

function spawnHost({ executable, entry }: HostProgram, userDataDirectory: string): ChildProcess {
  const child = spawn(executable, ['--expose-internals', entry], {
    env: { ...withScriptMode(process.env), TOVU_DESKTOP_USER_DATA: userDataDirectory },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    windowsHide: true,
  })
  child.stdout?.on('data', (chunk) => process.stdout.write(chunk))
  child.stderr?.on('data', (chunk) => process.stderr.write(chunk))
  return child
}
