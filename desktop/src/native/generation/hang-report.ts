/*
 * Gathers what is known about a hung page and hands it to the log as one entry. Process figures
 * are taken first, then the page's host is probed, and the record is built from both together with
 * the progress of the recovery.
 */
import { app, type BrowserWindow, type WebContents } from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { attempt } from '../../contracts/attempt.ts'
import { errorMessage } from '../../contracts/errors.ts'
import {
  collectRendererHangForensics,
  probeRendererHost,
  type RendererHangProcessMetric,
  renderRendererHangForensics,
} from '../renderer/forensics.ts'
import type { DesktopRendererRecovery } from '../renderer/reload.ts'

/** Electron gives working sets in this unit. */
const KILOBYTE = 1024

interface HungPage {
  readonly window: BrowserWindow
  readonly renderer: WebContents
  readonly url: string
  readonly logError: LogError
}

/** Best effort: it never fails, and recovery never waits for it. */
export async function logRendererHangForensics(
  { window, renderer, url, logError }: HungPage,
  recovery: DesktopRendererRecovery,
  reason: string,
  unresponsive: boolean,
): Promise<void> {
  try {
    // Before the probe, while the process that hung is still there to be measured.
    const processes = attempt(processMetrics) ?? []
    // Figures for the process that runs this code. memoryUsage counts in bytes, the unit that
    // processMetrics converts to.
    const main = {
      ...process.memoryUsage(),
      cpuPercent: attempt(() => process.getCPUUsage().percentCPUUsage) ?? 0,
    }
    const host = await probeRendererHost(url)
    // The recovery can move on during the probe, so stage and attempts are those of this moment,
    // and the page may be destroyed by now.
    const record = collectRendererHangForensics({
      reason,
      unresponsive,
      recoveryStage: recovery.recoveryStage,
      recoveryAttempts: recovery.attemptsCount,
      window,
      renderer: renderer.isDestroyed() ? undefined : renderer,
      host,
      processes,
      main,
    })
    const version = attempt(() => app.getVersion()) || 'unknown'
    logError(`renderer hang forensics ${renderRendererHangForensics(record, { at: new Date(), version })}`)
  } catch (cause) {
    logError(`renderer hang forensics failed: ${errorMessage(cause)}`)
  }
}

/**
 * Converts to bytes: a working set given as 50000 becomes 51200000.
 */
function processMetrics(): RendererHangProcessMetric[] {
  return app.getAppMetrics().map(({ type, pid, cpu, memory }) => ({
    type,
    pid,
    cpu,
    memory: {
      workingSetSize: memory.workingSetSize * KILOBYTE,
      peakWorkingSetSize: memory.peakWorkingSetSize * KILOBYTE,
    },
  }))
}
