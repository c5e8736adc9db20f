// Finds what may go into an archive. No link is followed, so nothing but our own evidence can get in.
import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { withPlainFiles } from '../../base/application-archive.ts'
import { stepsBelow } from '../../base/containment.ts'
import { DESKTOP_ACTIVE_RUN_ENTRY } from '../crashes/active-run.ts'
import { DESKTOP_LIFECYCLE_EVIDENCE_ENTRY } from '../lifecycle/events.ts'
import { isDesktopLogFileName } from '../logs/file-names.ts'
import {
  assertUnlinkedDirectory,
  type FoundFile,
  findFile,
  newestFirst,
  tryExamine,
  unlessSkippable,
} from './found-files.ts'
import type { DiagnosticExportWorkerInput } from './protocol.ts'

export interface Evidence {
  readonly lifecycle: FoundFile | undefined
  readonly marker: FoundFile | undefined
  readonly crashDumps: readonly FoundFile[]
  readonly logs: readonly FoundFile[]
}

/**
 * Both `findInside` calls take the user data folder as root, so a marker or lifecycle path outside
 * it yields `undefined`.
 */
export function findEvidence(input: DiagnosticExportWorkerInput): Evidence {
  return {
    logs: findLogs(input.logsDir),
    crashDumps: input.crashDumpsDir ? findCrashDumps(input.crashDumpsDir) : [],
    marker: findInside(input.userDataDir, input.runStatePath, DESKTOP_ACTIVE_RUN_ENTRY),
    lifecycle: findInside(input.userDataDir, input.lifecycleEvidencePath, DESKTOP_LIFECYCLE_EVIDENCE_ENTRY),
  }
}

function findLogs(folder: string): FoundFile[] {
  // `lstatSync` throws when the folder is missing, so an export without a log folder fails,
  // whereas a missing crash dump folder just gives an empty list.
  assertUnlinkedDirectory(lstatSync(folder), 'log')
  return readdirSync(folder)
    .filter(isDesktopLogFileName)
    .flatMap((name) => findFile(join(folder, name), name) ?? [])
    .sort(newestFirst)
}

function findCrashDumps(folder: string): FoundFile[] {
  const stats = tryExamine(folder)
  if (!stats) return []
  assertUnlinkedDirectory(stats, 'crash dump')
  // Sorted once over the whole tree, after the recursion, so dumps from different subfolders are
  // ordered together.
  return withPlainFiles(() => dumpsBelow(folder, 'crash-dumps')).sort(newestFirst)
}

function dumpsBelow(folder: string, prefix: string): FoundFile[] {
  // A subfolder that cannot be listed for a skippable reason adds nothing, and the search goes on
  // with its siblings.
  return (unlessSkippable(() => readdirSync(folder)) ?? []).flatMap((leaf) => {
    const [path, name] = [join(folder, leaf), `${prefix}/${leaf}`]
    const stats = tryExamine(path)
    if (stats?.isDirectory()) return dumpsBelow(path, name)
    // The entry name keeps the subfolders: `reports/a.DMP` becomes `crash-dumps/reports/a.DMP`, so
    // equal file names in different folders do not collide.
    return stats?.isFile() && /\.dmp$/i.test(leaf) ? { name, path, stats } : []
  })
}

/** A file that is reached from the root through real folders only. The root itself may have been moved and linked. */
function findInside(root: string, path: string | undefined, name: string): FoundFile | undefined {
  if (!path) return undefined
  const steps = stepsBelow(root, path)
  if (!steps) return undefined
  // Lists each folder between root and file, without either end: steps `a`, `b`, `f` give `root/a`
  // and `root/a/b`. For a file directly in the root the list is empty, and `every` then passes.
  const folders = steps.slice(1).map((_, depth) => join(root, ...steps.slice(0, depth + 1)))
  return folders.every((folder) => tryExamine(folder)?.isDirectory()) ? findFile(path, name) : undefined
}
