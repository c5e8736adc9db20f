import { app } from 'electron'
import { errorMessage } from '../../contracts/errors.ts'
import { routeDesktopStartupFailure } from '../lifetime/shutdown.ts'
import type { Start } from './begin.ts'
import { hideAbandonedWindows } from './last-resort.ts'
import { RendererStartupFailure } from './stages/renderer.ts'

/** Records the failure, stops the Host and lets the user choose between a relaunch and the exit. */
export async function routeFailure(start: Start, cause: unknown): Promise<void> {
  const { runtime, progress, exit } = start
  runtime.stopRendererBootMonitoring()
  const rendererReason =
    cause instanceof RendererStartupFailure ? cause.reason : runtime.rendererBootFailureReason
  progress.recorder.failRendererBootIfPending(rendererReason ?? 'renderer-failed')
  progress.recorder.failStartup(progress.stage, rendererReason ?? 'startup-failed')
  start.logger.errorCause(cause)

  const hostStopped = await start.generation.quiesceForRecovery()
  // A quit during the start pulls the Host away from under it. That exit is under way, with its own code.
  if (exit.shuttingDown) return
  if (routeDesktopStartupFailure({ appReady: app.isReady(), stage: progress.stage }) === 'stderr-only')
    return exit.end('failed')

  hideAbandonedWindows()
  const ending = await start.recovery.openAfterFailure(errorMessage(cause), hostStopped)
  if (!exit.shuttingDown) await exit.end(ending)
}
