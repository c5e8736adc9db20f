/*
 * Follows a hang record from its collection to the masked log line, then runs the probe against
 * two local servers, one that answers 403 and one that never answers.
 */
import { expect, test } from 'vitest'
import { recordingServer } from '../../../testing/native-shell.ts'
import { maskSecrets } from '../../base/mask-secrets.ts'
import {
  collectRendererHangForensics,
  MEGABYTE,
  probeRendererHost,
  renderRendererHangForensics,
} from './forensics.ts'

test('writes a line without the login token that is still JSON after the log has masked it', () => {
  const url =
    'http://127.0.0.1:43120/?tovu-desktop-mode=advanced&tovu-desktop-api-base-url=https%3A%2F%2Ferp.test'
  const record = collectRendererHangForensics({
    reason: 'renderer surface watchdog: page did not respond',
    unresponsive: true,
    recoveryStage: 'scheduled',
    recoveryAttempts: 1,
    renderer: {
      isDestroyed: () => false,
      isLoading: () => false,
      isCrashed: () => false,
      // The record must show `url` unchanged, so removing the token has to keep the other
      // parameters and their percent-encoding.
      getURL: () => `${url}&tovu-desktop-login-token=hunter2`,
      getOSProcessId: () => 7,
    },
    processes: [
      {
        type: 'Tab',
        pid: 7,
        cpu: { percentCPUUsage: 12.34 },
        memory: { workingSetSize: 210 * MEGABYTE, peakWorkingSetSize: 540.5 * MEGABYTE },
      },
    ],
    main: { rss: 180 * MEGABYTE, heapUsed: 42.26 * MEGABYTE, cpuPercent: 0.04 },
  })
  const line = renderRendererHangForensics(record, { at: new Date(0), version: '1.2.3' })
  // Masking comes before parsing, because a mask that cut into the JSON would make `JSON.parse`
  // throw. The numbers show the rounding: 12.34 becomes 12.3, 42.26 becomes 42.3 and 0.04 becomes
  // 0.
  expect(JSON.parse(maskSecrets(line))).toMatchObject({
    at: '1970-01-01T00:00:00.000Z',
    renderer: { url, osProcessId: 7 },
    processes: [{ cpuPercent: 12.3, workingSetMb: 210, peakWorkingSetMb: 540.5 }],
    main: { rssMb: 180, heapUsedMb: 42.3, cpuPercent: 0 },
  })
})

test('tells a Host that refuses from one that is silent, asking only for its root', async () => {
  const refusing = await recordingServer((_request, response) => response.writeHead(403).end())
  const silent = await recordingServer(() => {})
  // The long limit keeps a slow machine from timing out on the refusing server; the short one ends
  // the silent case quickly.
  expect([
    await probeRendererHost(`${refusing.origin}/page?token=1`, { timeoutMs: 60_000 }),
    await probeRendererHost(silent.origin, { timeoutMs: 20 }),
    await probeRendererHost('about:blank'),
  ]).toMatchObject([
    { reachable: true, detail: 'HTTP 403' },
    { reachable: false, detail: 'no response within 20ms' },
    { reachable: false, detail: 'renderer url is not http(s): about:' },
  ])
  // The probed address was `/page?token=1`, yet only `/` was requested.
  expect(refusing.accessHeaders).toEqual({ '/': null })
})
