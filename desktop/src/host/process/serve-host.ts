/*
 * Answers the main process's `status`, `stop` and `boot` calls inside the child, and gives the
 * process entry the same `stop` for its own use. Boot and stop can overlap, so they meet in shared
 * variables: boot fills in the root and the LAN edge as they come to exist, while stop sets
 * `stopping` and ends what is there. A boot overtaken by a stop disposes of the root it made and
 * then fails.
 */
import type { Context } from '@tarnel-ai/korvel'
import { createLaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'
import { onceAsync } from '../../contracts/single-run.ts'
import { generationAccess } from '../boot/access.ts'
import { bootDesktopHost } from '../boot/isolated.ts'
import { announceStop, stopRoot } from '../boot/stop.ts'
import { createHostRuntime } from '../bridge/host-runtime.ts'
import type { HostEnd } from '../channel/methods.ts'
import type { DesktopLanHttpsRuntime } from '../lan/runtime.ts'
import type { DesktopHostServices } from '../options.ts'

export interface ServedHost {
  stop(): Promise<void>
  /** For an end that leaves no time to stop: plugins save what they must before this returns. */
  announceEnd(): void
}

/** The child's half of the isolated Host. It boots one generation at most. */
export function serveHost(rpc: HostEnd): ServedHost {
  let started = false
  let stopping = false
  let host: Context | undefined
  let lanHttps: DesktopLanHttpsRuntime | undefined
  let inspect = (): DesktopHostServices => ({ frRuntime: false, frOnboarding: false })

  const stop = onceAsync(async () => {
    stopping = true
    try {
      await stopRoot(host)
    } finally {
      // In `finally`, so that the edge is closed even if disposing of the root throws.
      await lanHttps?.stop()
    }
  })

  async function refuseIfStopping(): Promise<void> {
    if (!stopping) return
    // The stop may have come before there was a Host to dispose of.
    await stopRoot(host)
    // Thrown out of the boot's `finally`, this replaces the boot's own result or error.
    throw new Error('Tovu Host stopped during startup')
  }

  rpc.handle('status', () => ({ pid: process.pid, services: inspect() }))
  rpc.handle('stop', stop)
  rpc.handle('boot', async ([{ launchEnvironmentLayers, ...options }, snapshot, rendererToken]) => {
    // `started` is never reset, so a second boot is refused even when the first has failed.
    if (started || stopping) throw new Error('Tovu Host generation already started or stopped')
    started = true
    const runtime = createHostRuntime(rpc, snapshot)
    const access = generationAccess(options.prepared, rendererToken, () => rpc.call('certificate', []))
    // Kept before the boot is awaited, so that a stop arriving meanwhile can close the edge.
    lanHttps = access.lanHttps

    inspect = await bootDesktopHost({
      options: {
        ...options,
        desktopLaunchEnvironment: createLaunchEnvironmentSnapshot(launchEnvironmentLayers),
      },
      runtime,
      ...access,
      bindHost(root) {
        host = root
      },
      requestQuit: (code) => void rpc.call('quit', [code]).catch(() => {}),
    }).finally(refuseIfStopping)
    await runtime.mountScheduled()
    return { pid: process.pid }
  })
  return { stop, announceEnd: () => announceStop(host) }
}
