// Describes what an installer left on disk. It only reads, and starts nothing.
import { existsSync, lstatSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { extractFile, listPackage, uncache } from '@electron/asar'
import { APPLICATION_ARCHIVE, UNPACKED_ARCHIVE } from '../../src/base/application-archive.ts'
import { errorMessage } from '../../src/contracts/errors.ts'
import { isRecord } from '../../src/contracts/records.ts'
import { hasDosMagic } from '../packaging/artifacts/portable-executable.ts'
import { WINDOWS_EXECUTABLE_FILE } from '../packaging/artifacts/windows-artifacts.ts'
import { normalizeArchiveEntry } from '../packaging/gates/archive-index.ts'
import {
  identifyWindowsNsisAbFile,
  identifyWindowsNsisAbTree,
  normalizeWindowsNsisAbRelativePath,
  type WindowsNsisAbArtifactIdentity,
  type WindowsNsisAbTreeIdentity,
} from './identity.ts'
import { ARCHIVE_PATH, RESOURCES_PATH, UNPACKED_PATH } from './layout.ts'
import { endWithReport } from './report.ts'

/**
 * The identity fields describe the archive file itself, while the two fields here come from
 * reading inside it. A null packageName goes together with a message in the report's errors.
 */
interface InstalledArchive extends WindowsNsisAbArtifactIdentity {
  readonly entryCount: number
  readonly packageName: string | null
}

/**
 * A null part normally means that its step failed and left a message in errors. The exception is
 * unpacked, which is also null when the installation has no such folder, and that is no error.
 * installRoot is null when the command line was refused before any inspection.
 */
export interface InstalledWindowsAppInspection {
  readonly installRoot: string | null
  readonly valid: boolean
  readonly errors: readonly string[]
  readonly application: WindowsNsisAbTreeIdentity | null
  readonly executable: WindowsNsisAbArtifactIdentity | null
  readonly resources: WindowsNsisAbTreeIdentity | null
  readonly appArchive: InstalledArchive | null
  readonly unpacked: WindowsNsisAbTreeIdentity | null
}

export interface InstalledWindowsAppArguments {
  readonly installRoot: string
  readonly ignoreRelativePaths: readonly string[]
}

const REQUIRED_ARCHIVE_ENTRIES = ['package.json', 'lib/main.js']
const USAGE =
  'usage: inspect-installed.ts --install-root <directory> [--ignore-relative-path <application-relative-path>]...'

/**
 * Options come in pairs of name and value, in any order. The root stays as typed and is made
 * absolute by the inspection. Exclusions are normalized before they enter the set, so `a\b` and
 * `a/b` count as one.
 */
export function parseInstalledWindowsAppArguments(args: readonly string[]): InstalledWindowsAppArguments {
  let installRoot: string | undefined
  const ignored = new Set<string>()
  for (let index = 0; index < args.length; index += 2) {
    // An odd number of arguments leaves value undefined in the last pair, which the check for a
    // missing value then refuses.
    const [option, value] = args.slice(index, index + 2)
    if (option !== '--install-root' && option !== '--ignore-relative-path') {
      throw new Error(`unexpected argument: ${option}`)
    }
    // Without the second test, `--install-root --ignore-relative-path` would take the second
    // option as the name of a folder.
    if (!value || value.startsWith('--')) throw new Error(`${option} requires a value`)
    if (option === '--ignore-relative-path') ignored.add(normalizeWindowsNsisAbRelativePath(value))
    else if (installRoot === undefined) installRoot = value
    else throw new Error('--install-root may only be provided once')
  }
  if (installRoot === undefined) throw new Error(USAGE)
  return { installRoot, ignoreRelativePaths: [...ignored] }
}

/** Each step stands alone, so that an interrupted installation is still described as far as it can be. */
export function inspectInstalledWindowsApp(
  folder: string,
  ignoreRelativePaths: readonly string[] = [],
): InstalledWindowsAppInspection {
  const installRoot = resolve(folder)
  // This runs outside the recorded steps, so a malformed exclusion throws to the caller and does
  // not become an entry in errors.
  const exclusions = ignoreRelativePaths.map(normalizeWindowsNsisAbRelativePath)
  // Exclusions are relative to the installation, but a tree counts paths from its own root, so
  // they are cut to fit. `resources/app.asar.unpacked/sentinel` becomes
  // `app.asar.unpacked/sentinel` for the resources tree and `sentinel` for the unpacked one, while
  // `Uninstall.exe` is dropped from both.
  const subtree = (path: string) => {
    // The slash keeps `resources` from matching a sibling such as `resources-old/a`, whose
    // remainder would be nonsense.
    const below = exclusions.filter((excluded) => excluded.startsWith(`${path}/`))
    return identifyWindowsNsisAbTree(
      join(installRoot, path),
      below.map((excluded) => excluded.slice(path.length + 1)),
    )
  }

  // The steps below share this list and append to it, so their order is the order of the messages.
  const errors: string[] = []
  const application = recording(errors, 'application tree is unreadable', () =>
    identifyWindowsNsisAbTree(installRoot, exclusions),
  )
  // The list is passed in as well, because a bad header is reported without giving up the
  // identity: a one-byte executable still has its size and digest in the report.
  const executable = recording(errors, 'application executable is unavailable', () =>
    inspectExecutable(installRoot, errors),
  )
  const resources = recording(errors, 'resources tree is unreadable', () => subtree(RESOURCES_PATH))
  const appArchive = recording(errors, `${APPLICATION_ARCHIVE} is unreadable`, () =>
    inspectArchive(installRoot, errors),
  )
  const unpacked = recording(errors, `${UNPACKED_ARCHIVE} is unreadable`, () =>
    hasUnpackedFolder(installRoot, errors) ? subtree(UNPACKED_PATH) : null,
  )
  // This has to follow the last step, since any of them may add a message.
  const valid = errors.length === 0
  return { installRoot, valid, errors, application, executable, resources, appArchive, unpacked }
}

function inspectExecutable(installRoot: string, errors: string[]): WindowsNsisAbArtifactIdentity {
  const path = join(installRoot, WINDOWS_EXECUTABLE_FILE)
  const identity = identifyWindowsNsisAbFile(path, installRoot)
  if (!hasDosMagic(path)) errors.push(`${WINDOWS_EXECUTABLE_FILE} does not have a Windows PE header`)
  return identity
}

function inspectArchive(installRoot: string, errors: string[]): InstalledArchive {
  const path = join(installRoot, ARCHIVE_PATH)
  // The reader remembers an archive's index by its path, and an upgrade replaces the file behind that path.
  uncache(path)
  // Folders are listed too: an archive of `package.json` and `lib/main.js` has three entries,
  // because `lib` is one of them.
  const entries = listPackage(path, { isPack: false }).map((entry) => normalizeArchiveEntry(entry))
  for (const required of REQUIRED_ARCHIVE_ENTRIES) {
    if (!entries.includes(required)) errors.push(`${APPLICATION_ARCHIVE} is missing ${required}`)
  }
  // Recorded separately, so that a broken package.json costs the name alone and the archive keeps
  // its identity and entry count.
  const packageName = recording(errors, `${APPLICATION_ARCHIVE} package.json is unreadable`, () => {
    const manifest: unknown = JSON.parse(extractFile(path, 'package.json').toString())
    if (isRecord(manifest) && typeof manifest.name === 'string') return manifest.name
    errors.push(`${APPLICATION_ARCHIVE} package.json has no package name`)
    return null
  })
  return { ...identifyWindowsNsisAbFile(path, installRoot), entryCount: entries.length, packageName }
}

/**
 * lstatSync judges a link as a link, so a link to a folder is reported as an error and its target
 * is not described as part of the installation.
 */
function hasUnpackedFolder(installRoot: string, errors: string[]): boolean {
  const path = join(installRoot, UNPACKED_PATH)
  if (!existsSync(path)) return false
  if (lstatSync(path).isDirectory()) return true
  errors.push(`${UNPACKED_ARCHIVE} is not a real directory`)
  return false
}

/**
 * Turns an exception into a message and a null. A step may also return null of its own accord, so
 * a null result does not prove a failure; the errors list does.
 */
function recording<T>(errors: string[], failure: string, step: () => T): T | null {
  try {
    return step()
  } catch (cause) {
    errors.push(`${failure}: ${errorMessage(cause)}`)
    return null
  }
}

/**
 * Gives a refused command line the same report shape as an inspection, so that whoever parses the
 * output needs no second format.
 */
function inspectCommandLine(args: readonly string[]): InstalledWindowsAppInspection {
  try {
    const { installRoot, ignoreRelativePaths } = parseInstalledWindowsAppArguments(args)
    return inspectInstalledWindowsApp(installRoot, ignoreRelativePaths)
  } catch (cause) {
    const nothing = { application: null, executable: null, resources: null, appArchive: null, unpacked: null }
    return { installRoot: null, valid: false, errors: [errorMessage(cause)], ...nothing }
  }
}

// The guard lets the tests import the functions above without starting an inspection.
if (import.meta.main) {
  const report = inspectCommandLine(process.argv.slice(2))
  endWithReport(report, report.valid)
}
