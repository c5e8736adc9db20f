/*
 * Produces the entries of a diagnostics archive one by one, within a total byte limit.
 * `archiveEntries` walks the evidence already found, reads each file through a shared `Budget`,
 * and yields what fits. Since the budget shrinks with each admission, the order of the steps
 * decides what is left out when space runs short. `system-info.txt` comes last and reports the
 * resulting counts.
 */
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readStateBytes } from '../../base/state-file.ts'
import { DESKTOP_LIFECYCLE_SUMMARY_ENTRY, summarizeDesktopLifecycleEvidence } from '../lifecycle/summary.ts'
import type { Evidence } from './evidence.ts'
import { type FoundFile, unlessSkippable } from './found-files.ts'
import type { DiagnosticExportWorkerInput } from './protocol.ts'

const PRIVACY_NOTE =
  'logs may contain local paths, workspace IDs, and session IDs; crash dumps may contain process memory; lifecycle evidence contains startup timings and bounded plugin IDs'

export interface ArchiveEntry {
  readonly name: string
  readonly content: Buffer
}

type EvidenceKind = 'lifecycle' | 'summary' | 'marker' | 'dump' | 'log'

/** Admits each piece of evidence whole or not at all, and keeps count for `system-info.txt`. */
class Budget {
  readonly included: Record<EvidenceKind, number> = { lifecycle: 0, summary: 0, marker: 0, dump: 0, log: 0 }
  /**
   * A copy made while all counts are zero, so the two tallies change independently; `included` has
   * to be declared first.
   */
  readonly omitted = { ...this.included }
  left: number

  constructor(bytes: number) {
    this.left = bytes
  }

  /** Nothing when the file is too large, unreadable, or no longer the one that was found. */
  read({ path, stats }: FoundFile): Buffer | undefined {
    // The read is capped at what is left of the budget, so an oversized file is given up here and
    // reaches `admit` as `undefined`.
    return unlessSkippable(() =>
      readStateBytes(path, { maxBytes: this.left, examined: stats, refuse: () => undefined }),
    )
  }

  admit(kind: EvidenceKind, name: string, content: Buffer | undefined): ArchiveEntry[] {
    // A file that exactly fills the rest still fits, and an empty one is admitted at no cost. With
    // 100 bytes left, a 60-byte file leaves 40; a 50-byte file is then omitted, yet a later one of
    // 40 bytes still gets in.
    if (!content || content.length > this.left) {
      this.omitted[kind]++
      return []
    }
    this.included[kind]++
    this.left -= content.length
    return [{ name, content }]
  }
}

/** The most telling evidence draws on the budget first. A file is read only when its entry is asked for. */
export function* archiveEntries(
  { lifecycle, marker, crashDumps, logs }: Evidence,
  { appVersion, maxEvidenceBytes }: DiagnosticExportWorkerInput,
): Generator<ArchiveEntry> {
  const budget = new Budget(maxEvidenceBytes)
  if (lifecycle) {
    const content = budget.read(lifecycle)
    yield* budget.admit('lifecycle', lifecycle.name, content)
    // Derived from the bytes just read, so without them there is no summary, and it is not counted
    // as omitted either.
    const summary = content && summarizeDesktopLifecycleEvidence(content)
    if (summary) yield* budget.admit('summary', DESKTOP_LIFECYCLE_SUMMARY_ENTRY, summary)
  }
  if (marker) yield* budget.admit('marker', marker.name, budget.read(marker))
  for (const dump of crashDumps) yield* budget.admit('dump', dump.name, budget.read(dump))
  for (const log of logs) yield* budget.admit('log', log.name, budget.read(log))
  // Built only after the loops have finished, because its counts are final only then. It is not
  // charged to the budget, so the archive's contents can exceed the limit by its size.
  yield { name: 'system-info.txt', content: systemInfo(appVersion, maxEvidenceBytes, budget) }
}

/**
 * The bytes used are worked out from the rest: a limit of 1000 with 300 left is reported as 700
 * included.
 */
function systemInfo(appVersion: string, limit: number, { included, omitted, left }: Budget): Buffer {
  const facts = {
    app: DESKTOP_PACKAGE_NAME,
    'desktop-version': appVersion,
    platform: process.platform,
    arch: process.arch,
    node: process.version,
    electron: process.versions.electron ?? 'unknown',
    exported: new Date().toISOString(),
    'included-log-files': included.log,
    'included-evidence-bytes': limit - left,
    'omitted-log-files': omitted.log,
    'included-crash-dumps': included.dump,
    'omitted-crash-dumps': omitted.dump,
    'included-active-run-marker': included.marker > 0,
    'omitted-active-run-marker': omitted.marker > 0,
    'included-lifecycle-evidence': included.lifecycle > 0,
    'omitted-lifecycle-evidence': omitted.lifecycle > 0,
    'included-lifecycle-summary': included.summary > 0,
    'omitted-lifecycle-summary': omitted.summary > 0,
    'evidence-byte-limit': limit,
    privacy: PRIVACY_NOTE,
  }
  const lines = Object.entries(facts).map(([key, value]) => `${key}: ${value}\n`)
  return Buffer.from(lines.join(''))
}
