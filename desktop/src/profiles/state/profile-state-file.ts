/*
 * Keeps one small JSON file per profile, in a folder named after the hash of the profile's path.
 * The kind given to the constructor supplies the root folder, the error wording and the parser;
 * the class adds the path checks, the size and permission rules and the JSON step. Reading,
 * writing and clearing derive the same path, so an absent folder or file reads as undefined while
 * malformed state throws. A write reads the existing file before it replaces it.
 */
import { chmodSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { unlinkSync } from '../../base/patient-files.ts'
import {
  ensurePrivateDirectory,
  examine,
  hasMode,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
  readStateBytes,
  readStateFile,
  type StateFileFault,
  type StateFileRules,
} from '../../base/state-file.ts'
import { desktopTypeError } from '../../contracts/errors.ts'
import { writeAtomically } from './atomic-write.ts'
import { profileKey } from './profile-key.ts'

export const PROFILE_STATE_LAYOUT = {
  filename: 'state.json',
  maxBytes: 4096,
  directoryMode: PRIVATE_DIRECTORY_MODE,
  fileMode: PRIVATE_FILE_MODE,
} as const

/**
 * Each text follows the kind's noun: with the noun `marker`, an oversized file gives `marker
 * exceeds 4096 bytes`.
 */
const FAULTS: Record<StateFileFault, string> = {
  'not-a-file': 'must be a regular file',
  'too-large': `exceeds ${PROFILE_STATE_LAYOUT.maxBytes} bytes`,
  'wrong-mode': 'permissions must be 600',
  changed: 'changed while it was being opened',
  'not-utf8': 'must contain valid UTF-8',
}

export interface ProfileStateKind<State> {
  readonly rootDirectory: string
  /** Names the owner in failures of the path arguments. */
  readonly label: string
  /** Names the file in failures of its content. */
  readonly noun: string
  /**
   * Returns the error and leaves the throwing to the caller.
   */
  invalid(problem: string): Error
  /**
   * Gets the hash of the requested path, so a parser can refuse state recorded for another
   * profile.
   */
  parse(value: unknown, profileHash: string): State
}

/** A small JSON file kept for each profile. Damage fails every operation; it never counts as absence. */
export class ProfileStateFile<State> {
  readonly #kind: ProfileStateKind<State>
  readonly #rules: StateFileRules

  constructor(kind: ProfileStateKind<State>) {
    this.#kind = kind
    this.#rules = {
      maxBytes: PROFILE_STATE_LAYOUT.maxBytes,
      otherMode: 'refuse',
      refuse: (fault) => kind.invalid(`${kind.noun} ${FAULTS[fault]}`),
    }
  }

  hash(profileDir: string): string {
    assertAbsolutePath(profileDir, `${this.#kind.label} Profile directory`, desktopTypeError)
    return profileKey(profileDir)
  }

  path(userDataDir: string, profileDir: string): string {
    assertAbsolutePath(userDataDir, `${this.#kind.label} user-data directory`, desktopTypeError)
    // With `/u` and the root `profile-setup` this gives `/u/profile-setup/HASH/state.json`.
    // `foldersOf` relies on the file lying exactly two levels below its outer folder.
    return resolve(
      userDataDir,
      this.#kind.rootDirectory,
      this.hash(profileDir),
      PROFILE_STATE_LAYOUT.filename,
    )
  }

  read(userDataDir: string, profileDir: string): State | undefined {
    const path = this.path(userDataDir, profileDir)
    const text = this.#hasFolders(path) ? readStateFile(path, this.#rules) : undefined
    return text === undefined ? undefined : this.#kind.parse(this.#parseJson(text), this.hash(profileDir))
  }

  /** Builds the state from the profile's hash once the paths have passed, and stores it. */
  async write<Next extends State>(
    userDataDir: string,
    profileDir: string,
    build: (profileHash: string) => Next,
  ): Promise<Next> {
    const path = this.path(userDataDir, profileDir)
    // `build` runs before a folder is made, so input it refuses leaves the disk untouched.
    const state = Object.freeze(build(this.hash(profileDir)))
    for (const folder of foldersOf(path)) ensurePrivateDirectory(folder, () => this.#notAFolder(folder))
    // Damaged or foreign state has to be cleared on purpose; a write never papers over it.
    this.read(userDataDir, profileDir)
    await writeAtomically(path, `${JSON.stringify(state, null, 2)}\n`)
    // Reads refuse a file whose mode is not 600. Windows has no such modes to set.
    if (process.platform !== 'win32') chmodSync(path, PRIVATE_FILE_MODE)
    return state
  }

  /** Does not parse the file, so this is the way out of damaged content. */
  clear(userDataDir: string, profileDir: string): void {
    const path = this.path(userDataDir, profileDir)
    // The size, type and mode rules still apply, so a file they refuse throws here and is not
    // deleted.
    if (this.#hasFolders(path) && readStateBytes(path, this.#rules)) unlinkSync(path)
  }

  #hasFolders(path: string): boolean {
    // Stops at the first missing folder, so the inner one is not examined when the outer is
    // absent.
    return foldersOf(path).every((folder) => {
      const stats = examine(folder)
      if (!stats) return false
      if (!stats.isDirectory()) throw this.#notAFolder(folder)
      if (hasMode(stats, PRIVATE_DIRECTORY_MODE)) return true
      throw this.#kind.invalid('state directory permissions must be 700')
    })
  }

  #notAFolder(folder: string): Error {
    return this.#kind.invalid(`state directory must be a real directory: ${folder}`)
  }

  #parseJson(text: string): unknown {
    try {
      // `JSON.parse` rejects a leading byte order mark, so one is dropped first.
      return JSON.parse(text.replace(/^\uFEFF/, ''))
    } catch {
      throw this.#kind.invalid(`${this.#kind.noun} must contain valid JSON`)
    }
  }
}

/**
 * Outer folder first, since `write` creates them in this order and the second lies inside the
 * first.
 */
function foldersOf(path: string): string[] {
  return [dirname(dirname(path)), dirname(path)]
}
