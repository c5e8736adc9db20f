/*
 * Checks the two readers of lifecycle evidence: the parser, which refuses an event with a specific
 * message, and the summary, which must survive bad lines and only count them. Both parts build
 * their events from one common base, so a case shows just what differs from it.
 */
import { expect, test } from 'vitest'
import { parseDesktopLifecycleEvent } from './events.ts'
import { summarizeDesktopLifecycleEvidence } from './summary.ts'

/**
 * Not yet a valid event, as it has no eventName; each test adds one.
 */
const BASE = {
  schemaVersion: 1,
  timestamp: '2026-08-16T00:00:00.000Z',
  monotonicMs: 0,
  runId: 'run',
  operationId: 'op',
  details: {},
}
/**
 * A renderer.boot.failed event needs both facts; a case below drops the reason and is refused.
 */
const FAILURE = { rendererStatus: 'failed', failureReason: 'renderer-failed' }

// Each row breaks one rule. The name toString is one that every plain object inherits, so a
// careless lookup in a table of names would accept it. The monotonicMs value is one more than the
// milliseconds of a day.
test.for([
  [{ schemaVersion: 2 }, 'event schemaVersion is invalid'],
  [{ timestamp: 'soon' }, 'event timestamp is invalid'],
  [{ monotonicMs: 86_400_001 }, 'event monotonicMs is invalid'],
  [{ durationMs: -1 }, 'event durationMs is invalid'],
  [{ runId: 'a/b' }, 'event runId is invalid'],
  [{ eventName: 'toString' }, 'event name is invalid'],
  [{ eventName: 'startup.stage.started' }, 'startup stage is invalid'],
  [{ stageId: 'host-boot' }, 'event stageId is invalid'],
  [{ details: { ...FAILURE, error: 'private' } }, 'event detail key is invalid'],
  [{ details: { rendererStatus: 'failed' } }, 'failure reason is invalid'],
  [{ details: { ...FAILURE, pluginCount: 1.5 } }, 'detail count is invalid'],
  [{ details: { ...FAILURE, pluginIds: Array(17).fill('a') } }, 'plugin ids are invalid'],
  [{ details: { ...FAILURE, pluginIds: ['.hidden'] } }, 'plugin id is invalid'],
] as const)('refuses %j', ([change, message]) => {
  // The change is spread last and so wins. It replaces details as a whole, which is why rows that
  // test a single detail repeat the valid failure facts.
  const event = { ...BASE, eventName: 'renderer.boot.failed', details: FAILURE, ...change }
  expect(() => parseDesktopLifecycleEvent(event)).toThrow(message)
})

test('summarises one start and only counts torn and foreign lines', () => {
  const line = (eventName: string, facts: object) => JSON.stringify({ ...BASE, eventName, ...facts })
  const stageId = 'runtime-bootstrap'
  // Seven lines give five events and two errors: the torn line, and the one whose operationId
  // differs from the first event's. That foreign line must not turn the running stage into a
  // failed one.
  const lines = [
    line('startup.stage.started', { stageId }),
    '{torn',
    line('startup.stage.failed', { stageId, operationId: 'other' }),
    line('startup.stage.completed', { stageId, durationMs: 42 }),
    line('startup.stage.started', { stageId }),
    line('renderer.boot.completed', { details: { rendererStatus: 'healthy' } }),
    line('startup.run.completed', {
      durationMs: 100,
      details: { finalStage: 'health-commit', rendererStatus: 'healthy' },
    }),
  ]
  // The completion closes the first start of the stage and gives it its 42ms. The second start of
  // the same stage becomes an entry of its own, still open and without a duration.
  const summary = {
    schemaVersion: 1,
    eventCount: 5,
    parseErrorCount: 2,
    runId: 'run',
    operationId: 'op',
    finalOutcome: 'completed',
    finalStage: 'health-commit',
    rendererStatus: 'healthy',
    totalDurationMs: 100,
    stages: [
      { stageId, status: 'completed', durationMs: 42 },
      { stageId, status: 'started' },
    ],
  }
  // Compared as text, so the order of the keys, the indentation and the final newline count as
  // well.
  expect(String(summarizeDesktopLifecycleEvidence(Buffer.from(lines.join('\n'))))).toBe(
    `${JSON.stringify(summary, null, 2)}\n`,
  )
  // Blank lines are neither events nor errors, and with nothing else there is no summary at all.
  expect(summarizeDesktopLifecycleEvidence(Buffer.from('\n\n'))).toBeUndefined()
})
