// Who signed in last, and where each user's Kelmar home lies. Never a token or a password.
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isAbsolutePath } from '../base/absolute-path.ts'
import { readFileSync, removeFile } from '../base/patient-files.ts'
import { removeTree } from '../base/remove-tree.ts'
import { sha256 } from '../base/sha256.ts'
import {
  ensurePrivateDirectory,
  examine,
  PRIVATE_FILE_MODE,
  readStateFile,
  replaceFile,
  setMode,
} from '../base/state-file.ts'
import { strictStateRules } from '../base/strict-state-rules.ts'
import { attemptJson } from '../contracts/attempt.ts'
import { hasExactKeys } from '../contracts/records.ts'
import { writeAtomically } from '../profiles/state/atomic-write.ts'

export const USER_HOMES_ROOT_DIRECTORY = 'dravel'

const MAX_PATH_BYTES = 32_768
const MAX_STATE_BYTES = 65_536
const MAX_NAME_BYTES = 255

export interface DesktopLoginMemoryStateV1 {
  readonly version: 1
  readonly userKey: string
  readonly displayName: string | null
  readonly updatedAt: string
}

export interface DesktopLoginMemory {
  readonly state: DesktopLoginMemoryStateV1
  readonly homeDir: string
}

export class DesktopLoginMemoryError extends Error {
  override readonly name = 'DesktopLoginMemoryError'
  readonly code: 'invalid-path' | 'invalid-user'

  constructor(code: DesktopLoginMemoryError['code'], detail: string) {
    super(`tovu-plugin-desktop: ${detail}`)
    this.code = code
  }
}

/** Whether the value can name a folder directly inside the root of the homes. */
export function validDesktopUserKey(value: string): boolean {
  if (value === '' || value === '.' || Buffer.byteLength(value) > MAX_NAME_BYTES) return false
  return !['/', '\\', '..', '\0', '\r', '\n'].some((forbidden) => value.includes(forbidden))
}

export function userHomesRootDirectoryPath(): string {
  return join(homedir(), USER_HOMES_ROOT_DIRECTORY)
}

export function userHomeDirectoryPath(userKey: string): string {
  if (!validDesktopUserKey(userKey)) throw invalid('user key must be a directory-name-safe value')
  return join(userHomesRootDirectoryPath(), userKey)
}

export function isUserHomePath(path: string): boolean {
  return dirname(path) === userHomesRootDirectoryPath()
}

export function desktopLoginMemoryStatePath(userDataDir: string): string {
  if (isAbsolutePath(userDataDir) && Buffer.byteLength(userDataDir) <= MAX_PATH_BYTES)
    return join(userDataDir, 'user-login', 'state.json')
  throw new DesktopLoginMemoryError(
    'invalid-path',
    'Desktop user-data directory must be a bounded absolute path',
  )
}

export function readDesktopLoginMemory(userDataDir: string): DesktopLoginMemory | undefined {
  const path = desktopLoginMemoryStatePath(userDataDir)
  const text = readStateFile(path, strictStateRules(path, MAX_STATE_BYTES, invalid))
  return text === undefined || isSignedOut(path, text) ? undefined : memoryOf(parseState(text))
}

export async function writeDesktopLoginMemory(
  userDataDir: string,
  input: { readonly userKey: string; readonly displayName?: string | null },
): Promise<DesktopLoginMemory> {
  const name = input.displayName?.trim()
  // The name is only shown; one that does not fit must not cost the user their sign-in.
  const displayName = name && Buffer.byteLength(name) <= MAX_NAME_BYTES ? name : null
  const updatedAt = new Date().toISOString()
  const memory = memoryOf({ version: 1, userKey: input.userKey.trim(), displayName, updatedAt })

  const path = desktopLoginMemoryStatePath(userDataDir)
  ensurePrivateDirectory(dirname(path), () => invalid(`state directory is unsafe: ${dirname(path)}`))
  // A sign-in replaces whatever has this name. Of a link, only the link goes.
  if (examine(path)?.isFile() === false) removeTree(path)
  await writeAtomically(path, `${JSON.stringify(memory.state, null, 2)}\n`)
  if (process.platform !== 'win32') setMode(path, PRIVATE_FILE_MODE)
  return memory
}

/** Fails when the next start would still skip the sign-in. */
export async function clearDesktopLoginMemory(userDataDir: string): Promise<void> {
  const path = desktopLoginMemoryStatePath(userDataDir)
  try {
    // Something may hold the file for seconds, and the user may quit meanwhile. So a note beside it says first
    // that this sign-in is over. It says nothing of a later one.
    replaceFile(signedOutPath(path), sha256(readFileSync(path)))
  } catch {
    return removeFile(path)
  }
  await removeFile(path).catch(() => {})
}

function isSignedOut(path: string, text: string): boolean {
  const note = readStateFile(signedOutPath(path), { maxBytes: MAX_STATE_BYTES, refuse: () => undefined })
  return note === sha256(text)
}

function signedOutPath(path: string): string {
  return join(dirname(path), 'signed-out')
}

function invalid(detail: string): DesktopLoginMemoryError {
  return new DesktopLoginMemoryError('invalid-user', `invalid Desktop login memory: ${detail}`)
}

function memoryOf(state: DesktopLoginMemoryStateV1): DesktopLoginMemory {
  return Object.freeze({ state: Object.freeze(state), homeDir: userHomeDirectoryPath(state.userKey) })
}

function parseState(text: string): DesktopLoginMemoryStateV1 {
  const state = attemptJson(text)
  if (state === undefined) throw invalid('memory must contain valid JSON')
  if (
    !hasExactKeys(state, ['version', 'userKey', 'displayName', 'updatedAt']) ||
    state.version !== 1 ||
    typeof state.userKey !== 'string' ||
    !validDesktopUserKey(state.userKey) ||
    (state.displayName !== null && typeof state.displayName !== 'string')
  ) {
    throw invalid('memory must contain exactly the supported version-one fields')
  }
  const { userKey, displayName, updatedAt } = state
  if (typeof updatedAt !== 'string') throw invalid('updatedAt must be a string')
  if (new Date(updatedAt).toJSON() !== updatedAt) throw invalid('updatedAt must be a canonical ISO timestamp')
  return { version: 1, userKey, displayName, updatedAt }
}
