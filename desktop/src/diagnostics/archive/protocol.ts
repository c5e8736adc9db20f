// What passes between an export and its worker thread.

export interface DiagnosticExportWorkerInput {
  readonly logsDir: string
  readonly userDataDir: string
  readonly appVersion: string
  /** Shared by all evidence files of the archive. */
  readonly maxEvidenceBytes: number
  readonly crashDumpsDir?: string
  /** The active-run marker. */
  readonly runStatePath?: string
  readonly lifecycleEvidencePath?: string
}

export type DiagnosticExportWorkerResult =
  | { readonly ok: true; readonly path: string }
  | { readonly ok: false; readonly error: string }
