/*
 * Drives the recorder through whole starts in temporary folders and judges it by the lines on disk
 * and the lines it logged. The helper `record` builds a recorder with fixed facts and gives access
 * to both. Events are read back through the real parser, so an invalid line fails a test by
 * itself. The cases cover order and timing, plugin names, the size cap, two recorders on one file,
 * and linked files or folders.
 */
import { linkSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { recordingLogger } from '../../../testing/logger.ts'
import {
  DESKTOP_LIFECYCLE_EVIDENCE_ENTRY,
  desktopLifecycleEvidencePath,
  parseDesktopLifecycleEvent,
} from './events.ts'
import { createDesktopLifecycleRecorder, type DesktopLifecycleRecorderOptions } from './recorder.ts'

const FAILED = 'tovu-plugin-desktop: failed to persist lifecycle evidence: '

function record(userDataDir: string, options: Partial<DesktopLifecycleRecorderOptions> = {}) {
  const logger = recordingLogger()
  const path = desktopLifecycleEvidencePath(userDataDir)
  const facts = { appVersion: '1.2.3', platform: 'win32', arch: 'x64' }
  return {
    path,
    logged: logger.lines,
    recorder: createDesktopLifecycleRecorder({ userDataDir, logger, ...facts, ...options }),
    // Reads the file anew on each call. The trailing newline goes first, as the empty string after
    // it is no JSON.
    events: () =>
      readFileSync(path, 'utf8')
        .trimEnd()
        .split('\n')
        .map((line) => parseDesktopLifecycleEvent(JSON.parse(line))),
  }
}

test('replaces the previous record with the timed steps of a healthy start', () => {
  // Each event takes one reading for its stamp, and each start or duration takes another before
  // it. Created at 100, the recorder stamps its first event 101 - 100 = 1. The first stage opens
  // at 110 and closes at 120 with a duration of 10, stamped 121 - 100 = 21. The reading 111.00049
  // shows the rounding to three decimals: 11.
  const ticks = [100, 101, 110, 111.00049, 120, 121, 130, 131, 200, 201, 250, 251, 300, 301, 400, 401]
  const ids = ['run', 'operation']
  const { recorder, events, path } = record(
    temporaryFolder({ [DESKTOP_LIFECYCLE_EVIDENCE_ENTRY]: 'old\n' }),
    {
      now: () => new Date(0),
      monotonicNow: () => ticks.shift() ?? Number.NaN,
      randomId: () => ids.shift() ?? '',
    },
  )
  recorder.startStartup('platform-ready')
  recorder.transitionStartupStage('shell-environment')
  recorder.transitionStartupStage('shell-environment')
  recorder.startRendererBoot()
  recorder.finishRendererBoot({ status: 'healthy' })
  recorder.completeStartup('shell-environment', { status: 'healthy' })
  // The boot and the start are both settled by now, so these last three calls must write nothing.
  recorder.failRendererBootIfPending('renderer-failed')
  recorder.failStartup('shell-environment', 'startup-failed')
  recorder.startStartup('platform-ready')

  expect(events().map((event) => [event.eventName, event.monotonicMs, event.durationMs])).toEqual([
    ['startup.run.started', 1, undefined],
    ['startup.stage.started', 11, undefined],
    ['startup.stage.completed', 21, 10],
    ['startup.stage.started', 31, undefined],
    ['renderer.boot.started', 101, undefined],
    ['renderer.boot.completed', 151, 50],
    ['startup.stage.completed', 201, 170],
    ['startup.run.completed', 301, 300],
  ])
  expect(readFileSync(path, 'utf8').split('\n')[2]).toBe(
    '{"schemaVersion":1,"timestamp":"1970-01-01T00:00:00.000Z","monotonicMs":21,"durationMs":10,"runId":"run","operationId":"operation","eventName":"startup.stage.completed","stageId":"platform-ready","details":{}}',
  )
  expect(permissions(path)).toBe(0o600)
})

test('keeps only well-formed plugin names of a failed boot', () => {
  const { recorder, events } = record(temporaryFolder())
  recorder.startStartup('renderer-startup')
  // No boot was started, so nothing is pending and no event is written; the report that follows
  // still counts.
  recorder.failRendererBootIfPending('renderer-failed')
  const plugins = ['tovu-vision-router', '@scope/plugin-ok', '../escape', 'UpperBad', 'space bad']
  recorder.finishRendererBoot({ status: 'failed', plugins, error: 'private' }, 'renderer-timeout')
  recorder.failStartup('renderer-startup', 'renderer-timeout')
  expect(
    events()
      .slice(2)
      .map((event) => [event.eventName, event.details]),
  ).toEqual([
    [
      'renderer.boot.timeout',
      {
        rendererStatus: 'timeout',
        failureReason: 'renderer-timeout',
        pluginCount: 5,
        pluginIds: plugins.slice(0, 2),
      },
    ],
    ['startup.stage.failed', {}],
    ['startup.run.failed', { finalStage: 'renderer-startup', failureReason: 'renderer-timeout' }],
  ])
})

test('stays within its size by dropping the oldest whole lines after the first', () => {
  const { recorder, events, path, logged } = record(temporaryFolder())
  // The first turn writes one event and each of the other 599 writes two, an end and a beginning:
  // 1,199 stage events, more than the file can hold.
  for (let turn = 0; turn < 600; turn++)
    recorder.transitionStartupStage(turn % 2 ? 'host-boot' : 'user-login')
  recorder.finishRendererBoot({ status: 'cancelled' })
  const names = events().map((event) => event.eventName)
  expect([names[0], names.at(-1), logged]).toEqual(['startup.run.started', 'renderer.boot.cancelled', []])
  expect(statSync(path).size).toBeLessThanOrEqual(262_144)
  // A lower bound this close to the cap shows that old lines go only as far as the new one needs
  // room.
  expect(statSync(path).size).toBeGreaterThan(261_000)
})

test('stops an older recorder once a newer one owns the file', () => {
  const folder = temporaryFolder()
  // Creating the second recorder deletes the first one's file, and the new first line has ids of
  // its own.
  const [older, newer] = [record(folder), record(folder)]
  older.recorder.startStartup('platform-ready')
  // Adds no second log line, since the failure before it has already ended the record.
  older.recorder.failStartup('platform-ready', 'startup-failed')
  newer.recorder.startStartup('user-login')
  expect(newer.events().map((event) => event.stageId)).toEqual([undefined, 'user-login'])
  expect([older.logged, newer.logged]).toEqual([
    [`${FAILED}lifecycle evidence belongs to another recorder`],
    [],
  ])
})

// A hard link is an ordinary file, so it is its link count of 2 that gives it away.
test.for([linkSync, symlinkSync])('neither writes through nor deletes a linked file %#', (link) => {
  const folder = temporaryFolder({ 'lifecycle-events/other': 'kept' })
  link(join(folder, 'lifecycle-events/other'), desktopLifecycleEvidencePath(folder))
  const { recorder, logged, path } = record(folder)
  recorder.startStartup('platform-ready')
  expect([logged, readFileSync(path, 'utf8')]).toEqual([
    [`${FAILED}lifecycle evidence file is invalid`],
    'kept',
  ])
})

test('leaves the disk alone when its folder is linked or its first event is invalid', () => {
  const [linked, target] = [temporaryFolder(), temporaryFolder()]
  symlinkSync(target, join(linked, 'lifecycle-events'))
  expect(record(linked).logged).toEqual([`${FAILED}lifecycle evidence directory is invalid`])
  expect(record(target, { appVersion: '' }).logged).toEqual([`${FAILED}detail string is invalid`])
  // Empty in both cases: nothing was written through the linked folder, and the event with the
  // empty version failed before a folder was made.
  expect(readdirSync(target)).toEqual([])
})
