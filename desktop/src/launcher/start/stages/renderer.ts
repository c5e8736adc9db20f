import { setTimeout as delay } from 'node:timers/promises'
import { orLogFailure } from '../../../base/error-log.ts'
import type { RendererBootReport } from '../../../contracts/runtime.ts'
import type { RendererHealthFailureReason, RendererHealthVerdict } from '../../../native/health/gate.ts'
import type { Start } from '../begin.ts'
import type { Composed } from './composition.ts'
import type { BootedHost } from './host.ts'

/** A dead Host's connections break a moment before its end is reported. */
const HOST_LOSS_REPORTED_MS = 1000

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
  host: BootedHost,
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
  const booted = Promise.race([verdict, runtime.mountScheduled().then(() => verdict)])
  const { report } = await blamingHost(host, booted.then(refuseFailure))
  progress.recorder.completeStartup(progress.stage, report)
}

function refuseFailure(verdict: RendererHealthVerdict): RendererHealthVerdict {
  if (verdict.failureReason) throw new RendererStartupFailure(verdict.failureReason, verdict.report)
  return verdict
}

/** Whatever the window makes of a Host that ends under it, that end is the reason to give. */
function blamingHost<T>({ lost }: BootedHost, booted: Promise<T>): Promise<T> {
  const failure = lost.then((cause) => Promise.reject(cause))
  const explained = booted.catch(async (cause: unknown) => {
    await Promise.race([failure, delay(HOST_LOSS_REPORTED_MS)])
    throw cause
  })
  return Promise.race([explained, failure])
}
