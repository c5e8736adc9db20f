import type { LogFileSink } from '../diagnostics/logs/file-sink.ts'
import { generationAccess } from './boot/access.ts'
import { bootGeneration } from './boot/generation.ts'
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
): Promise<void> {
  const generation = {
    options: { ...start.host, canSwitchUser: false },
    runtime: start.runtime,
    ...generationAccess(start.host.prepared, start.rendererToken, start.prepareCertificate),
    bindHost: start.bindHost,
    requestQuit: start.requestQuit,
  }
  await bootGeneration(generation, {
    logSink: main.logSink,
    releases: {
      'packaged pnpm runtime PATH': main.releasePnpmRuntime,
      'packaged tovu runtime PATH': main.releaseTovuRuntime,
    },
  })
}
