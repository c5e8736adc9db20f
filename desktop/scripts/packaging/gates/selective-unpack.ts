// Ordinary modules load from the archive, where its integrity check covers them and no virus scanner visits
// them one by one. Only what the operating system must open itself may lie beside it.
import { desktopError } from '../../../src/contracts/errors.ts'
import {
  BUILT_IN_LOADER_ADDON,
  FILE_LOCK_ADDON,
  installedPath,
  owningPackage,
  TERMINAL_ADDON,
} from '../native/inventory.ts'
import { normalizeArchiveEntry, type PackagedArchiveIndex } from './archive-index.ts'
import { refuseAny } from './refuse-any.ts'
import {
  REQUIRED_AGENT_PRESET_RUNTIME_ENTRIES,
  REQUIRED_DEPLOYMENT_PRESET_ENTRIES,
  REQUIRED_UNPACKED_RUNTIME_ENTRIES,
  TOVU_CLI_ENTRY,
} from './required-entries.ts'
import {
  formatUnpackedRuntimeSummary,
  summarizeUnpackedRuntime,
  type UnpackedRuntimeFile,
  type UnpackedRuntimeSummary,
} from './unpacked-inventory.ts'

const MIB = 1024 * 1024

/**
 * The limits are inclusive: 1500 files pass and 1501 do not. The byte limit comes to 167772160.
 */
export const MAX_UNPACKED_RUNTIME_FILES = 1500
export const MAX_UNPACKED_RUNTIME_BYTES = 160 * MIB
/**
 * These two bind the pnpm group alone, whose files count towards the totals above as well.
 */
export const MAX_PNPM_SMART_UNPACK_FILES = 32
export const MAX_PNPM_SMART_UNPACK_BYTES = 32 * MIB

/**
 * Compared as exact paths. They serve as telltales: one of them outside the archive shows that
 * ordinary modules were unpacked along with the native ones.
 */
export const FORBIDDEN_UNPACKED_RUNTIME_ENTRIES: readonly string[] = [
  'package.json',
  'korvel.patch.yml',
  TOVU_CLI_ENTRY,
  installedPath('@tarnel-ai/tovu-app-boot/lib/index.js'),
  installedPath('@tarnel-ai/tovu-base/lib/index.js'),
  installedPath('@tarnel-ai/tovu-web-app/lib/index.js'),
  ...REQUIRED_AGENT_PRESET_RUNTIME_ENTRIES,
  ...REQUIRED_DEPLOYMENT_PRESET_ENTRIES,
  installedPath('@vscode/ripgrep/lib/index.js'),
  installedPath('open/index.js'),
  installedPath('yaml/dist/index.js'),
]

/**
 * Whole roots, compared for equality, so `sharp` does not admit another package whose name merely
 * begins that way.
 */
export const ALLOWED_SMART_UNPACK_PACKAGE_ROOTS: readonly string[] = [
  FILE_LOCK_ADDON,
  'koffi',
  BUILT_IN_LOADER_ADDON,
  TERMINAL_ADDON,
  'pnpm',
  'sharp',
].map(installedPath)

/** Families with one package per platform. */
export const ALLOWED_SMART_UNPACK_PACKAGE_PREFIXES: readonly string[] = [
  '@ferrow/uv-',
  '@tarnel-ai/node-addon-system-',
  '@img/sharp-',
  '@koromix/koffi-',
  '@vscode/ripgrep-',
  `${BUILT_IN_LOADER_ADDON}-`,
].map(installedPath)

/** Python reads these sources. The rest of the bridge stays in the archive. */
const BRIDGE_CONNECTOR = installedPath('@ferrow/tovu-bridge-next/lib/bundled-connector/')

/**
 * Goes from the structure of the tree to its contents and then its size, and the first refusal
 * ends the check. Once the files are summarized, each refusal carries the inventory, so the
 * message shows what was unpacked. The summary is returned for the report.
 */
export function verifySelectiveUnpackedRuntime(
  index: PackagedArchiveIndex,
  unpackedRoot: string,
  physicalFiles: readonly UnpackedRuntimeFile[],
  allowedDesktopEntries = REQUIRED_UNPACKED_RUNTIME_ENTRIES,
): UnpackedRuntimeSummary {
  const subject = `unpacked runtime at ${unpackedRoot}`
  // Everything below compares plain strings with header paths and lists, so the physical paths
  // must take the common spelling first.
  const files = physicalFiles.map(({ path, bytes }) => ({ path: normalizeArchiveEntry(path), bytes }))
  const paths = files.map(({ path }) => path)
  // Has to precede the comparison with the header: that one asks only about membership, and would
  // not notice two physical files sharing one normalized path.
  refuseAny(repeated(paths), `${subject} contains duplicate normalized physical entries`)

  const summary = summarizeUnpackedRuntime(files)
  const inventory = `; inventory: ${formatUnpackedRuntimeSummary(summary)}`
  const refuse = (entries: readonly string[], complaint: string) =>
    refuseAny(entries, `${subject} ${complaint}`, inventory)

  const mismatch = describeMismatch(index, paths)
  if (mismatch) {
    throw desktopError(
      `${subject} does not exactly match the archive's unpacked flags: ${mismatch}${inventory}`,
    )
  }
  // Catches `lib/main.js` or `lib/data/a.json`. Another kind of file under `lib/`, such as
  // `lib/a.css`, is left to the desktop allowlist below.
  refuse(
    paths.filter((path) => /^lib\/.*\.(?:[cm]?js|html|json)$/.test(path)),
    'contains desktop code and data that must stay in the application archive',
  )
  refuse(
    FORBIDDEN_UNPACKED_RUNTIME_ENTRIES.filter((entry) => paths.includes(entry)),
    'mirrors ordinary archived modules',
  )
  const allowed = allowedDesktopEntries.map(normalizeArchiveEntry)
  // Judges only files that no package owns. Those with an owner are judged by their package root
  // in the next step.
  refuse(
    paths.filter((path) => !owningPackage(path) && !allowed.includes(path)).sort(),
    'contains non-allowlisted desktop entries',
  )
  // A package with many files yields its root many times, and the set reduces that to one mention.
  refuse([...new Set(paths.flatMap(unreviewedRoot))].sort(), 'contains non-allowlisted package roots')

  const budget = exceededBudget(summary)
  if (budget) throw desktopError(`${subject} exceeds ${budget}${inventory}`)
  return summary
}

/**
 * Names each repeated path once, however often it occurs: `a`, `b`, `a`, `a` gives just `a`.
 */
function repeated(paths: readonly string[]): string[] {
  return [...Map.groupBy(paths, (path) => path)].flatMap(([path, all]) => (all.length > 1 ? path : [])).sort()
}

/**
 * Compares in both directions, and returns an empty string when the trees agree, which the caller
 * reads as success. The first two lists do not overlap: a path absent from the header is reported
 * as absent and not as unmarked too.
 */
function describeMismatch({ files, unpackedFiles }: PackagedArchiveIndex, paths: readonly string[]): string {
  const physical = new Set(paths)
  const lists = {
    'absent from the header': paths.filter((path) => !files.has(path)),
    'not marked unpacked in the header': paths.filter((path) => files.has(path) && !unpackedFiles.has(path)),
    'missing from the physical tree': [...unpackedFiles].filter((path) => !physical.has(path)),
  }
  return Object.entries(lists)
    .flatMap(([label, list]) => (list.length > 0 ? `${label}: ${list.sort().join(', ')}` : []))
    .join('; ')
}

function unreviewedRoot(path: string): string[] {
  const owner = owningPackage(path)
  // A file without an owner has already met the desktop allowlist. The connector is excused by its
  // folder and not by its package, so any other bridge file outside the archive is still refused.
  if (!owner || path.startsWith(BRIDGE_CONNECTOR)) return []
  const root = installedPath(owner)
  const isReviewed =
    ALLOWED_SMART_UNPACK_PACKAGE_ROOTS.includes(root) ||
    ALLOWED_SMART_UNPACK_PACKAGE_PREFIXES.some((prefix) => root.startsWith(prefix))
  return isReviewed ? [] : [root]
}

/**
 * The pnpm group comes first, so its narrower complaint wins when a total is exceeded as well: 40
 * pnpm files among 1600 report the pnpm budget.
 */
function exceededBudget({ files, bytes, groups }: UnpackedRuntimeSummary): string | undefined {
  const pnpm = groups.find(({ root }) => root === installedPath('pnpm'))
  if (pnpm && (pnpm.files > MAX_PNPM_SMART_UNPACK_FILES || pnpm.bytes > MAX_PNPM_SMART_UNPACK_BYTES)) {
    return `pnpm smart-unpack budget ${MAX_PNPM_SMART_UNPACK_FILES} files/${MAX_PNPM_SMART_UNPACK_BYTES} bytes`
  }
  if (files > MAX_UNPACKED_RUNTIME_FILES) return `file budget ${MAX_UNPACKED_RUNTIME_FILES}`
  if (bytes > MAX_UNPACKED_RUNTIME_BYTES) return `byte budget ${MAX_UNPACKED_RUNTIME_BYTES}`
  return undefined
}
