// The authority's state file. Browsers have been told to trust what it holds, so a file that is damaged
// or unsafe is refused, and never repaired or replaced.
import { chmodSync, lstatSync, mkdirSync, statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { isAbsolutePath } from '../../../base/absolute-path.ts'
import {
  hasMode,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  readStateFile,
  type StateFileFault,
} from '../../../base/state-file.ts'
import { attemptJson } from '../../../contracts/attempt.ts'
import { errorCode } from '../../../contracts/errors.ts'
import { hasExactKeys, isRecord } from '../../../contracts/records.ts'
import { writeAtomically } from '../../../profiles/state/atomic-write.ts'
import { failingAs, stateError } from './failures.ts'

/**
 * 131,072 bytes. The same limit bounds what a protector may return when sealing or opening.
 */
export const MAX_STATE_BYTES = 128 * 1024

export interface PersistedCaStateV1 {
  readonly version: 1
  readonly certificate: string
  /** Base64. */
  readonly sealedPrivateKey: string
}

/**
 * Each text completes a sentence that begins with "CA state". The Record type makes a fault
 * without a text a compile error.
 */
const FAULTS: Record<StateFileFault, string> = {
  'not-a-file': 'must be an ordinary file',
  'too-large': `exceeds ${MAX_STATE_BYTES} bytes`,
  'wrong-mode': 'permissions must be 600',
  changed: 'changed while it was being opened',
  'not-utf8': 'must contain valid UTF-8',
}

export function desktopLanHttpsCertificateStatePath(userDataDir: string): string {
  if (!isAbsolutePath(userDataDir) || /[\r\n]/.test(userDataDir))
    throw stateError('userData must be an absolute path without control characters')
  return resolve(userDataDir, 'lan-https', 'ca.json')
}

export function prepareStateDirectory(statePath: string): Promise<void> {
  const folder = dirname(statePath)
  return failingAs(stateError, 'state directory is unavailable', () => {
    // statSync follows links, so userData itself may be one. It must already exist, as only the
    // last folder is created here.
    if (!statSync(dirname(folder)).isDirectory()) throw stateError('userData must be a directory')
    try {
      mkdirSync(folder, { mode: PRIVATE_DIRECTORY_MODE })
      // The umask can narrow the mode given to mkdirSync, so it is set again outright. When the
      // folder exists already, mkdirSync throws first and this line is skipped: old permissions
      // are checked below, not corrected.
      chmodSync(folder, PRIVATE_DIRECTORY_MODE)
    } catch (cause) {
      if (errorCode(cause) !== 'EEXIST') throw cause
    }
    // lstatSync does not follow links, so a link in the folder's place is refused even if it leads
    // to a directory.
    const stats = lstatSync(folder)
    if (!stats.isDirectory()) throw stateError('state directory must be an ordinary directory')
    if (!hasMode(stats, PRIVATE_DIRECTORY_MODE)) throw stateError('state directory permissions must be 700')
  })
}

export function readCaState(statePath: string): PersistedCaStateV1 | undefined {
  const text = readText(statePath)
  // Compared with undefined and not for truth: the empty text of an empty file goes to the parser
  // and is refused there.
  return text === undefined ? undefined : parseCaState(text)
}

export function writeCaState(statePath: string, state: PersistedCaStateV1): Promise<void> {
  return failingAs(stateError, 'CA state could not be persisted safely', async () => {
    await writeAtomically(statePath, `${JSON.stringify(state, null, 2)}\n`)
    // readText refuses other modes, so a file left with wider permissions could not be read back.
    chmodSync(statePath, PRIVATE_FILE_MODE)
  })
}

function readText(statePath: string): string | undefined {
  try {
    return readStateFile(statePath, {
      maxBytes: MAX_STATE_BYTES,
      otherMode: 'refuse',
      refuse: (fault) => stateError(`CA state ${FAULTS[fault]}`),
    })
  } catch (cause) {
    // Node names the failed system call in syscall. Errors that carry neither of these two steps
    // are rethrown unchanged.
    const step = isRecord(cause) ? cause.syscall : undefined
    if (step === 'lstat') throw stateError('CA state could not be inspected', cause)
    if (step === 'open') throw stateError('CA state could not be opened safely', cause)
    throw cause
  }
}

function parseCaState(text: string): PersistedCaStateV1 {
  const root = attemptJson(text)
  // JSON has no undefined, so this value can only mean that parsing failed; a literal null is
  // caught by the next check.
  if (root === undefined) throw stateError('CA state must contain valid JSON')
  if (!isRecord(root)) throw stateError('CA state root must be an object')
  if (!hasExactKeys(root, ['version', 'certificate', 'sealedPrivateKey']))
    throw stateError('CA state contains unexpected fields')
  const { version, certificate, sealedPrivateKey } = root
  if (version !== 1) throw stateError('CA state has an unsupported version')
  if (typeof certificate !== 'string') throw stateError('CA certificate must be PEM text')
  if (!isCanonicalBase64(sealedPrivateKey)) throw stateError('sealed CA private key must be canonical base64')
  return { version, certificate, sealedPrivateKey }
}

/**
 * Node's decoder skips foreign characters and tolerates missing padding, so the text is encoded
 * again and compared. QQ decodes to one byte, which encodes as QQ==, and is therefore refused.
 */
function isCanonicalBase64(value: unknown): value is string {
  return (
    typeof value === 'string' && value !== '' && Buffer.from(value, 'base64').toString('base64') === value
  )
}
