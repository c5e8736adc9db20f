import { orLogFailure } from '../../../base/error-log.ts'
import type { RendererBootReport } from '../../../contracts/runtime.ts'
import type { RendererHealthFailureReason } from '../../../native/health/gate.ts'
import type { Start } from '../begin.ts'
import type { Composed } from './composition.ts'

export class RendererStartupFailure extends Error {
  override readonly name = 'RendererStartupFailure'
  readonly reason: RendererHealthFailureReason

  constructor(
    reason: RendererHealthFailureReason,
    report: Extract<RendererBootReport, { status: 'failed' }>,
  ) {
    super(report.error ?? `Renderer boot failed for ${report.plugins.length} plugin(s)`)
    this.reason = reason
  }
}

/** Mounts the window and, once its page reports healthy, checkpoints the configuration that got it there. */
export async function commitWhenHealthy(
  { runtime, progress, logger }: Start,
  { checkpoints }: Composed,
): Promise<void> {
  progress.enter('renderer-startup')
  progress.recorder.startRendererBoot()
  const verdict = runtime.beginRendererBootMonitoring({
    async commitHealthy() {
      progress.recorder.finishRendererBoot({ status: 'healthy' })
      progress.enter('health-commit')
      orLogFailure(logger, 'failed to checkpoint the healthy profile configuration', () =>
        checkpoints?.captureHealthy(),
      )
    },
  })

  // The verdict does not wait for the mount, which a Host that never answers would hold up for ever. After
  // a verdict the mount's failure means nothing: a user switch, for one, aborts the page load.
  const outcome = await Promise.race([verdict, runtime.mountScheduled().then(() => verdict)])
  if (outcome.failureReason) throw new RendererStartupFailure(outcome.failureReason, outcome.report)
  progress.recorder.completeStartup(progress.stage, outcome.report)
}
