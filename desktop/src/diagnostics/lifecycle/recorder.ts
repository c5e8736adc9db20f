/*
 * Turns the calls of a starting program into evidence events and appends them to one file. The
 * constructor reads the ids and the clock, then replaces the old file with one that holds
 * `startup.run.started`. Later calls go through #record, which builds and parses the event inside
 * #attempt; a failure there is logged and drops #file, so nothing more is written. At most one
 * stage is open at a time, and the boot and the start each settle once: the first outcome wins and
 * repeats are ignored.
 */
import { randomUUID } from 'node:crypto'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { errorCode, errorMessage } from '../../contracts/errors.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'
import type { DesktopStartupFailureStage } from '../../contracts/startup.ts'
import {
  DESKTOP_LIFECYCLE_SCHEMA_VERSION,
  type DesktopLifecycleDetails,
  type DesktopLifecycleEvent,
  type DesktopLifecycleEventName,
  type DesktopLifecycleFailureReason,
  type DesktopLifecycleRendererFailureReason,
  desktopLifecycleEvidencePath,
  isLifecycleId,
  isPluginId,
  MAX_PLUGIN_IDS,
  parseDesktopLifecycleEvent,
} from './events.ts'
import { LifecycleEvidenceFile } from './evidence-file.ts'

export interface DesktopLifecycleRecorderOptions {
  readonly userDataDir: string
  readonly appVersion: string
  readonly platform: string
  readonly arch: string
  readonly logger: DesktopLogger
  readonly now?: () => Date
  readonly monotonicNow?: () => number
  readonly randomId?: () => string
}

type EventFacts = Partial<Pick<DesktopLifecycleEvent, 'durationMs' | 'stageId' | 'details'>>

/** Replaces the evidence of the previous start at once. */
export function createDesktopLifecycleRecorder(
  options: DesktopLifecycleRecorderOptions,
): DesktopLifecycleRecorder {
  return new DesktopLifecycleRecorder(options)
}

/** Records how far one start got. No operation fails: the first failure is logged and ends the record. */
export class DesktopLifecycleRecorder {
  readonly #logger: DesktopLogger
  readonly #now: () => Date
  readonly #monotonicNow: () => number
  readonly #ids: Pick<DesktopLifecycleEvent, 'runId' | 'operationId'>
  readonly #createdAt: number
  #file: LifecycleEvidenceFile | undefined
  #stage: { readonly id: DesktopStartupFailureStage; readonly openedAt: number } | undefined
  /**
   * Stays undefined if the beginning of the boot was not reported; its end is then recorded
   * without a duration.
   */
  #rendererStartedAt: number | undefined
  #rendererSettled = false
  #startSettled = false

  constructor(options: DesktopLifecycleRecorderOptions) {
    const { userDataDir, appVersion, platform, arch, randomId = randomUUID } = options
    this.#logger = options.logger
    this.#now = options.now ?? (() => new Date())
    this.#monotonicNow = options.monotonicNow ?? (() => performance.now())
    // The run id is drawn first, then the operation id. This happens outside #attempt, so an id
    // that fails the check throws from the constructor.
    this.#ids = { runId: checkedId('runId', randomId()), operationId: checkedId('operationId', randomId()) }
    // Must precede the first event, whose monotonicMs is measured from it.
    this.#createdAt = this.#monotonicNow()
    this.#attempt(() => {
      // Parsed before the file is touched, so invalid facts leave the previous evidence in place.
      const first = this.#event('startup.run.started', { details: { appVersion, platform, arch } })
      this.#file = new LifecycleEvidenceFile(desktopLifecycleEvidencePath(userDataDir), first)
    })
  }

  startStartup(stage: DesktopStartupFailureStage): void {
    if (!this.#stage) this.transitionStartupStage(stage)
  }

  transitionStartupStage(stage: DesktopStartupFailureStage): void {
    if (this.#startSettled || this.#stage?.id === stage) return
    // The old stage is closed first, so its end is written ahead of the new beginning and
    // #closeStage cannot clear the new one.
    this.#closeStage('completed')
    this.#stage = { id: stage, openedAt: this.#monotonicNow() }
    this.#record('startup.stage.started', { stageId: stage })
  }

  startRendererBoot(): void {
    if (this.#rendererStartedAt !== undefined || this.#rendererSettled) return
    this.#rendererStartedAt = this.#monotonicNow()
    this.#record('renderer.boot.started', {})
  }

  /** Of a failed report only well-formed plugin names are kept, never its error text. */
  finishRendererBoot(
    report: RendererBootReport,
    failureReason: DesktopLifecycleRendererFailureReason = 'renderer-failed',
  ): void {
    if (report.status === 'failed') {
      // The count is taken from the unfiltered list: five reported plugins with two well-formed
      // names give pluginCount 5 and two ids.
      const pluginIds = report.plugins.filter(isPluginId).slice(0, MAX_PLUGIN_IDS)
      this.#failRenderer(failureReason, { pluginCount: report.plugins.length, pluginIds })
    } else {
      const name = report.status === 'healthy' ? 'renderer.boot.completed' : 'renderer.boot.cancelled'
      this.#settleRenderer(name, { rendererStatus: report.status })
    }
  }

  failRendererBootIfPending(failureReason: DesktopLifecycleRendererFailureReason): void {
    if (this.#rendererStartedAt !== undefined) this.#failRenderer(failureReason, {})
  }

  completeStartup(finalStage: DesktopStartupFailureStage, report: RendererBootReport): void {
    // The run event is given only healthy or failed, so a cancelled report counts as failed here.
    const rendererStatus = report.status === 'healthy' ? 'healthy' : 'failed'
    this.#settleStart('completed', { finalStage, rendererStatus })
  }

  failStartup(finalStage: DesktopStartupFailureStage, failureReason: DesktopLifecycleFailureReason): void {
    this.#settleStart('failed', { finalStage, failureReason })
  }

  #failRenderer(
    failureReason: DesktopLifecycleRendererFailureReason,
    plugins: DesktopLifecycleDetails,
  ): void {
    // The status also completes the event name: `renderer-timeout` gives `renderer.boot.timeout`,
    // and `renderer-failed` gives `renderer.boot.failed`.
    const rendererStatus = failureReason === 'renderer-timeout' ? 'timeout' : 'failed'
    this.#settleRenderer(`renderer.boot.${rendererStatus}`, { rendererStatus, failureReason, ...plugins })
  }

  #settleRenderer(name: DesktopLifecycleEventName, details: DesktopLifecycleDetails): void {
    if (this.#rendererSettled) return
    // Set before the write, so the boot stays settled even if the write fails.
    this.#rendererSettled = true
    this.#record(name, { durationMs: this.#since(this.#rendererStartedAt), details })
  }

  #settleStart(outcome: 'completed' | 'failed', details: DesktopLifecycleDetails): void {
    if (this.#startSettled) return
    this.#startSettled = true
    // The open stage shares the outcome of the run and is closed first, so no stage event follows
    // the run's last one.
    this.#closeStage(outcome)
    this.#record(`startup.run.${outcome}`, { durationMs: this.#since(this.#createdAt), details })
  }

  #closeStage(outcome: 'completed' | 'failed'): void {
    const stage = this.#stage
    if (!stage) return
    this.#stage = undefined
    this.#record(`startup.stage.${outcome}`, { durationMs: this.#since(stage.openedAt), stageId: stage.id })
  }

  #since(start: number | undefined): number | undefined {
    if (start === undefined) return undefined
    const elapsed = this.#monotonicNow() - start
    // Milliseconds to three decimals: 11.00049 becomes 11000.49, rounds to 11000 and gives 11. A
    // clock that ran backwards or returned NaN gives undefined, which leaves a duration out and
    // turns monotonicMs into 0.
    return Number.isFinite(elapsed) && elapsed >= 0 ? Math.round(elapsed * 1000) / 1000 : undefined
  }

  #record(name: DesktopLifecycleEventName, facts: EventFacts): void {
    this.#attempt(() => {
      const event = this.#event(name, facts)
      this.#file?.append(event)
    })
  }

  #event(eventName: DesktopLifecycleEventName, facts: EventFacts): DesktopLifecycleEvent {
    // `facts` comes last, so its details replace the empty default. An undefined durationMs passes
    // the parser and is left out of the line.
    return parseDesktopLifecycleEvent({
      schemaVersion: DESKTOP_LIFECYCLE_SCHEMA_VERSION,
      timestamp: this.#now().toISOString(),
      monotonicMs: this.#since(this.#createdAt) ?? 0,
      ...this.#ids,
      eventName,
      details: {},
      ...facts,
    })
  }

  #attempt(step: () => void): void {
    try {
      step()
    } catch (cause) {
      // From here on #record finds no file and skips the append; this is how one failure ends the
      // record.
      this.#file = undefined
      const [code, message] = [errorCode(cause), errorMessage(cause)]
      // Code ENOSPC with message `full` gives ` (ENOSPC): full`; a missing part leaves no gap.
      const why = `${code ? ` (${code})` : ''}${message ? `: ${message}` : ''}`
      this.#logger.error(`${DESKTOP_PACKAGE_NAME}: failed to persist lifecycle evidence${why}`)
    }
  }
}

function checkedId(label: string, id: string): string {
  if (isLifecycleId(id)) return id
  throw new Error(`lifecycle ${label} is invalid`)
}
