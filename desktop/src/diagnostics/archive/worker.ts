// The entry of the export's worker thread: builds one archive and posts one result.
import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage } from '../../contracts/errors.ts'
import { archiveEntries } from './entries.ts'
import { findEvidence } from './evidence.ts'
import type { DiagnosticExportWorkerInput, DiagnosticExportWorkerResult } from './protocol.ts'
import { publishArchive } from './publish.ts'

/**
 * Never rejects for a failed export: the failure becomes a result with its text, which the waiting
 * side turns back into an error.
 */
async function buildArchive(input: DiagnosticExportWorkerInput): Promise<DiagnosticExportWorkerResult> {
  try {
    const entries = archiveEntries(findEvidence(input), input)
    return { ok: true, path: await publishArchive(input.userDataDir, entries) }
  } catch (cause) {
    return { ok: false, error: errorMessage(cause) }
  }
}

// On the main thread parentPort is null, so loading the module there builds nothing.
if (parentPort) parentPort.postMessage(await buildArchive(workerData))
