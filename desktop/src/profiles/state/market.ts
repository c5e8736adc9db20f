// What is left of the market switch. Nothing branches on the file; it stays readable and writable so
// that data of earlier releases degrades cleanly.
import { basename, dirname, resolve } from 'node:path'
import { assertAbsolutePath, isAbsolutePath } from '../../base/absolute-path.ts'
import {
  ensurePrivateDirectory,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  readStateFile,
} from '../../base/state-file.ts'
import { desktopError, desktopTypeError } from '../../contracts/errors.ts'
import {
  type DesktopMarketProvider,
  type DesktopMarketProviderName,
  type DesktopMarketSnapshot,
  isDesktopMarketProviderName,
} from '../../contracts/market.ts'
import { hasExactKeys, isRecord } from '../../contracts/records.ts'
import { whileLocked, writeAtomically } from './atomic-write.ts'

export const DESKTOP_MARKET_IDENTITIES = Object.freeze({})

/**
 * The names here build the path and check it, so both change together.
 */
export const desktopMarketStateConstants = Object.freeze({
  stateVersion: 1,
  stateDirectoryName: 'desktop-market',
  stateFilename: 'state.json',
  stateDirectoryMode: PRIVATE_DIRECTORY_MODE,
  stateFileMode: PRIVATE_FILE_MODE,
})

export interface DesktopMarketStateV1 {
  readonly version: 1
  readonly requested: DesktopMarketProvider
  readonly legacyDefaulted: false
}

const { stateDirectoryName, stateFilename } = desktopMarketStateConstants
const MAX_STATE_BYTES = 4096
/**
 * The one value that is ever written, and also what parsing returns. Its keys double as the exact
 * set of fields that a stored file must have.
 */
const STATE: DesktopMarketStateV1 = Object.freeze({
  version: 1,
  requested: 'disabled',
  legacyDefaulted: false,
})

/**
 * Both providers are fixed, so the flag is all that can differ between two snapshots: true means
 * that no usable file stood behind the answer.
 */
function snapshot(legacyDefaulted: boolean): DesktopMarketSnapshot {
  return Object.freeze({ requested: 'disabled', effective: 'disabled', legacyDefaulted })
}

export function desktopMarketStatePath(userDataDir: string): string {
  assertAbsolutePath(userDataDir, 'Desktop Market user-data directory', desktopTypeError)
  return resolve(userDataDir, stateDirectoryName, stateFilename)
}

/**
 * Looks at the last two parts of an absolute path only: /data/desktop-market/state.json passes,
 * while /data/state.json fails because its folder is named data.
 */
export function assertDesktopMarketStatePath(path: string): void {
  if (
    isAbsolutePath(path) &&
    basename(path) === stateFilename &&
    basename(dirname(path)) === stateDirectoryName
  )
    return
  throw desktopTypeError('Desktop Market state path must be <userData>/desktop-market/state.json')
}

/**
 * Checks the stored value strictly, then answers with the constant instead of the input. A file
 * that requests community-market is therefore valid, yet comes back as disabled.
 */
export function parseDesktopMarketState(value: unknown): DesktopMarketStateV1 {
  const invalid = (problem: string) => desktopError(`invalid Desktop Market state: ${problem}`)
  if (!isRecord(value)) throw invalid('root must be an object')
  if (!hasExactKeys(value, Object.keys(STATE))) throw invalid('unexpected fields')
  if (value.version !== STATE.version) throw invalid('unsupported version')
  if (!isDesktopMarketProviderName(value.requested)) throw invalid('requested provider is invalid')
  if (value.legacyDefaulted !== false) throw invalid('legacyDefaulted must be false')
  return STATE
}

/** Lenient, unlike every other state: whatever is wrong with the file, the answer is the default. */
export function readDesktopMarketState(path: string): DesktopMarketSnapshot {
  // Stays outside the try: a wrong path is a mistake of the caller and must throw, whereas a bad
  // file falls back to the default.
  assertDesktopMarketStatePath(path)
  try {
    const text = readStateFile(path, { maxBytes: MAX_STATE_BYTES, refuse: () => undefined })
    // An absent text gives true without parsing. A parsed state always carries false, so a good
    // file gives false, and a parse that throws lands in the catch with true.
    return snapshot(text === undefined || parseDesktopMarketState(JSON.parse(text)).legacyDefaulted)
  } catch {
    return snapshot(true)
  }
}

export function readDesktopMarketStateForUserData(userDataDir: string): DesktopMarketSnapshot {
  return readDesktopMarketState(desktopMarketStatePath(userDataDir))
}

export async function writeDesktopMarketSelection(
  path: string,
  provider: DesktopMarketProviderName,
): Promise<DesktopMarketSnapshot> {
  assertDesktopMarketStatePath(path)
  // The name must be a known one, but it goes no further: what gets written is the constant state.
  if (!isDesktopMarketProviderName(provider)) throw desktopTypeError('invalid Desktop Market provider')
  const ensureFolder = () =>
    ensurePrivateDirectory(dirname(path), () =>
      desktopError('Desktop Market state directory must be a real directory'),
    )
  // Runs ahead of the lock, so a folder that is refused rejects the call before it joins the queue
  // for this path.
  ensureFolder()
  await whileLocked(path, () => {
    // The wait for the lock may have been long.
    ensureFolder()
    return writeAtomically(path, `${JSON.stringify(STATE)}\n`)
  })
  // Matches the text just written, so the file need not be read again.
  return snapshot(false)
}

export async function selectDesktopMarketProvider(
  userDataDir: string,
  provider: DesktopMarketProviderName,
): Promise<DesktopMarketSnapshot> {
  return writeDesktopMarketSelection(desktopMarketStatePath(userDataDir), provider)
}

/**
 * Validates all three provider names and the flag, then carries only the flag over. A current
 * snapshot with legacyDefaulted true and any known effective provider gives disabled, disabled and
 * true.
 */
export function desktopMarketSnapshotWithEffective(
  current: DesktopMarketSnapshot,
  effective: DesktopMarketProviderName,
): DesktopMarketSnapshot {
  const providers = [current.requested, current.effective, effective]
  if (!providers.every(isDesktopMarketProviderName) || typeof current.legacyDefaulted !== 'boolean')
    throw desktopTypeError('invalid Desktop Market snapshot')
  return snapshot(current.legacyDefaulted)
}
