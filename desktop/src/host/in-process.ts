import type { Context } from '@tarnel-ai/korvel'
import type { LogFileSink } from '../diagnostics/logs/file-sink.ts'
import { generationAccess } from './boot/access.ts'
import { bootGeneration, type Generation } from './boot/generation.ts'
import { stopRoot } from './boot/stop.ts'
import type { DesktopHostStart } from './options.ts'

/** What a Host inside the main process shares with it. */
export interface MainProcessResources {
  readonly logSink: LogFileSink | undefined
  releasePnpmRuntime(): unknown
  /** Windows only. */
  releaseTovuRuntime?(): unknown
}

/** The reduced mode: no child, no migration or seeds, no log of its own and no user switch. */
export async function startInProcessDesktopHost(
  start: DesktopHostStart,
  main: MainProcessResources,
): Promise<Context> {
  const generation: Generation = {
    options: { ...start.host, canSwitchUser: false },
    runtime: start.runtime,
    ...generationAccess(start.host.prepared, start.rendererToken, start.prepareCertificate),
    bindHost: (root) => start.bindHost({ fiber: { dispose: () => stopRoot(root) } }),
    requestQuit: start.requestQuit,
  }
  return bootGeneration(generation, {
    logSink: main.logSink,
    releases: {
      'packaged pnpm runtime PATH': main.releasePnpmRuntime,
      'packaged tovu runtime PATH': main.releaseTovuRuntime,
    },
  })
}
