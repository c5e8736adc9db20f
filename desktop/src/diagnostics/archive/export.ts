/*
 * Exports diagnostics in a worker thread, so that reading and compressing the evidence does not
 * block the calling thread. The desktop entry point derives the evidence paths from the data
 * folder, the next step checks the options and starts the worker, and the last waits for its
 * single result. Success, failure, timeout, cancellation and early exit all settle one promise,
 * and the first of them decides.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { outputPath } from '../../base/package-paths.ts'
import { examine } from '../../base/state-file.ts'
import { desktopError } from '../../contracts/errors.ts'
import { desktopActiveRunPath } from '../crashes/active-run.ts'
import { desktopLifecycleEvidencePath } from '../lifecycle/events.ts'
import { desktopLogDirectory } from '../logs/file-names.ts'
import type { DiagnosticExportWorkerInput, DiagnosticExportWorkerResult } from './protocol.ts'

/** Bounds the worker's memory, and how much possibly sensitive history leaves the machine. */
export const MAX_DIAGNOSTIC_EVIDENCE_BYTES = 50 * 1024 * 1024
export const DIAGNOSTIC_EXPORT_TIMEOUT_MS = 60_000
/**
 * Limits the JavaScript heap only; the contents of Buffers lie outside it and are held down by the
 * evidence limit instead.
 */
const WORKER_HEAP_MB = 256

export interface DesktopDiagnosticExportOptions {
  readonly appVersion: string
  readonly crashDumpsDir?: string
  readonly maxEvidenceBytes?: number
  readonly signal?: AbortSignal
}

export interface DiagnosticExportOptions extends DesktopDiagnosticExportOptions {
  readonly runStatePath?: string
  readonly lifecycleEvidencePath?: string
}

/** Publishes an archive of the data folder's evidence and returns its path. Needs no Host, profile or window. */
export async function exportDesktopDiagnostics(
  userDataDir: string,
  options: DesktopDiagnosticExportOptions,
): Promise<string> {
  const logsDir = desktopLogDirectory(userDataDir)
  // A data folder without logs can still be exported; it gets an empty logs folder first.
  if (!examine(logsDir)) mkdirSync(logsDir, { recursive: true })
  // The spread comes first, so the marker and lifecycle paths always follow from the data folder,
  // while a crash dump folder given by the caller is kept.
  return exportDiagnosticsZip(logsDir, userDataDir, {
    ...options,
    crashDumpsDir: options.crashDumpsDir ?? join(userDataDir, 'Crashpad'),
    runStatePath: desktopActiveRunPath(userDataDir),
    lifecycleEvidencePath: desktopLifecycleEvidencePath(userDataDir),
  })
}

export async function exportDiagnosticsZip(
  logsDir: string,
  userDataDir: string,
  { signal, maxEvidenceBytes = MAX_DIAGNOSTIC_EVIDENCE_BYTES, ...options }: DiagnosticExportOptions,
): Promise<string> {
  // Also turns away NaN, Infinity and fractions. Both checks run before a thread is started, and
  // as the function is async they reject its promise.
  if (!Number.isSafeInteger(maxEvidenceBytes) || maxEvidenceBytes < 1)
    throw desktopError('diagnostic evidence byte limit must be a positive integer')
  if (!/^[^\0\r\n]{1,512}$/.test(options.appVersion))
    throw desktopError('diagnostic app version must be a single non-empty line')

  // The signal was split off above and stays on this side: workerData is cloned into the thread,
  // and cancelling works by terminating it.
  const workerData: DiagnosticExportWorkerInput = { ...options, logsDir, userDataDir, maxEvidenceBytes }
  const worker = new Worker(outputPath('diagnostic-export-worker.js'), {
    name: 'tovu-diagnostic-export',
    workerData,
    resourceLimits: { maxOldGenerationSizeMb: WORKER_HEAP_MB },
  })
  return waitForDiagnosticExportWorker(worker, DIAGNOSTIC_EXPORT_TIMEOUT_MS, signal)
}

/** However the wait ends, the worker ends with it. */
export async function waitForDiagnosticExportWorker(
  worker: Worker,
  timeoutMs = DIAGNOSTIC_EXPORT_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const cancel = () => reject(new DOMException('Diagnostic export was cancelled.', 'AbortError'))
  const timer = setTimeout(
    () => reject(desktopError(`diagnostic export worker timed out after ${timeoutMs}ms`)),
    timeoutMs,
  )
  let exited = false
  // Only the text of a failure crosses the thread boundary, so an error is made anew here.
  worker.once('message', (result: DiagnosticExportWorkerResult) =>
    result.ok ? resolve(result.path) : reject(new Error(result.error)),
  )
  // Stays on: an error of a worker that is being terminated must not become an uncaught exception.
  worker.on('error', reject)
  // Any exit before a result is a failure, even with code 0. After a result this reject has no
  // effect, since the promise is already settled.
  worker.once('exit', (code) => {
    exited = true
    reject(desktopError(`diagnostic export worker exited with code ${code}`))
  })
  signal?.addEventListener('abort', cancel)
  // A signal that was aborted earlier does not fire its event again, so without this check the
  // export would run on.
  if (signal?.aborted) cancel()

  try {
    return await promise
  } finally {
    // A timer left running would keep the process alive for up to a minute.
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    // Not awaited, so the caller gets the outcome without waiting for the thread to end.
    if (!exited) worker.terminate().catch(() => {})
  }
}
