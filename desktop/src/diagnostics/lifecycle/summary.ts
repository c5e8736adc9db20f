/*
 * Condenses the evidence file into one indented JSON document. Each line is parsed on its own, the
 * first valid one decides which start counts, and events with other ids are set aside. The
 * outcome, renderer status and total time are taken from the last events that bear them, while
 * stagesOf walks the events in file order to pair beginnings with ends.
 */
import { attempt } from '../../contracts/attempt.ts'
import type { DesktopStartupFailureStage } from '../../contracts/startup.ts'
import {
  DESKTOP_LIFECYCLE_SCHEMA_VERSION,
  type DesktopLifecycleEvent,
  type DesktopLifecycleEventName,
  type DesktopLifecycleRendererStatus,
  parseDesktopLifecycleEvent,
} from './events.ts'

/** The summary exists only inside a diagnostic archive. */
export const DESKTOP_LIFECYCLE_SUMMARY_ENTRY = 'lifecycle-events/summary.json'

export interface DesktopLifecycleSummaryStage {
  readonly stageId: DesktopStartupFailureStage
  readonly status: 'started' | 'completed' | 'failed'
  readonly durationMs?: number
}

export interface DesktopLifecycleSummary {
  readonly schemaVersion: typeof DESKTOP_LIFECYCLE_SCHEMA_VERSION
  readonly eventCount: number
  /**
   * Covers the lines left out of eventCount, so the two add up to the number of non-empty lines.
   */
  readonly parseErrorCount: number
  readonly runId?: string
  readonly operationId?: string
  readonly finalOutcome?: 'completed' | 'failed'
  readonly finalStage?: DesktopStartupFailureStage
  readonly rendererStatus?: DesktopLifecycleRendererStatus
  readonly totalDurationMs?: number
  readonly stages: readonly DesktopLifecycleSummaryStage[]
}

type ByEvent<T> = Partial<Record<DesktopLifecycleEventName, T>>

const STAGE_STATUS: ByEvent<DesktopLifecycleSummaryStage['status']> = {
  'startup.stage.started': 'started',
  'startup.stage.completed': 'completed',
  'startup.stage.failed': 'failed',
}
/**
 * `renderer.boot.cancelled` has no entry, so a cancelled boot leaves rendererStatus out of the
 * summary.
 */
const RENDERER_STATUS: ByEvent<DesktopLifecycleRendererStatus> = {
  'renderer.boot.completed': 'healthy',
  'renderer.boot.failed': 'failed',
  'renderer.boot.timeout': 'timeout',
}
const RUN_OUTCOME: ByEvent<DesktopLifecycleSummary['finalOutcome']> = {
  'startup.run.completed': 'completed',
  'startup.run.failed': 'failed',
}

/** Never fails: a line that is torn, invalid or from another start is only counted. */
export function summarizeDesktopLifecycleEvidence(content: Buffer): Buffer | undefined {
  const lines = content.toString().split('\n').filter(Boolean)
  // Only a file without lines gives no summary; one with nothing but invalid lines still gives
  // one, with eventCount 0.
  if (lines.length === 0) return undefined
  const valid = lines.flatMap((line) => attempt(() => parseDesktopLifecycleEvent(JSON.parse(line))) ?? [])
  const [first] = valid
  const events = valid.filter(
    (event) => event.runId === first?.runId && event.operationId === first.operationId,
  )
  const endings = events.filter((event) => RUN_OUTCOME[event.eventName])
  const ending = endings.at(-1)

  const summary: DesktopLifecycleSummary = {
    schemaVersion: DESKTOP_LIFECYCLE_SCHEMA_VERSION,
    eventCount: events.length,
    parseErrorCount: lines.length - events.length,
    runId: first?.runId,
    operationId: first?.operationId,
    finalOutcome: ending && RUN_OUTCOME[ending.eventName],
    finalStage: ending?.details.finalStage,
    rendererStatus: events.map((event) => RENDERER_STATUS[event.eventName]).findLast(Boolean),
    totalDurationMs: endings.findLast((event) => event.durationMs !== undefined)?.durationMs,
    stages: stagesOf(events),
  }
  // JSON.stringify leaves out the members that are undefined.
  return Buffer.from(`${JSON.stringify(summary, undefined, 2)}\n`)
}

/** One entry for each time a stage was entered; its end takes the place of its beginning. */
function stagesOf(events: readonly DesktopLifecycleEvent[]): DesktopLifecycleSummaryStage[] {
  const stages: DesktopLifecycleSummaryStage[] = []
  for (const { eventName, stageId, durationMs } of events) {
    const status = STAGE_STATUS[eventName]
    if (!status || !stageId) continue
    // A beginning always adds an entry. An end replaces the latest open entry of its stage, or is
    // added when there is none, as happens once the size cap has dropped the line of its
    // beginning. So started, completed, started of one stage give two entries: completed and
    // started.
    const opened =
      status === 'started'
        ? -1
        : stages.findLastIndex((stage) => stage.stageId === stageId && stage.status === 'started')
    stages[opened < 0 ? stages.length : opened] = { stageId, status, durationMs }
  }
  return stages
}
