// A set of generated commands is published once, in a folder named after its content, and never changed or
// removed: a child may outlive the start that published it, and Windows cannot delete a file in use.
import { randomUUID } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readFileSync, renameSync } from '../../base/patient-files.ts'
import { removeTree } from '../../base/remove-tree.ts'
import { sha256 } from '../../base/sha256.ts'
import {
  createFile,
  ensurePrivateDirectory,
  hasMode,
  PRIVATE_DIRECTORY_MODE,
  PRIVATE_FILE_MODE,
} from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError, errorCode } from '../../contracts/errors.ts'
import type { DesktopPlatform } from '../../contracts/presentation.ts'

export const PUBLIC_COMMANDS = 'bin'
export const PRIVATE_COMMANDS = 'private/node-bin'

const SCHEMA_VERSION = 1
const GENERATION_NAME =
  /^([0-9a-f]{64})-[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

export type RuntimeGenerationKind = 'pnpm' | 'tovu'

export interface RuntimeArtifact {
  /** Below the generation's root, with `/` on every platform. */
  readonly relativePath: string
  readonly contents: string
  readonly mode: number
}

export interface RuntimeGenerationPlan {
  readonly kind: RuntimeGenerationKind
  readonly platform: DesktopPlatform
  readonly contentHash: string
  /** Sorted, so that a folder comes before those inside it. */
  readonly directories: readonly string[]
  readonly artifacts: readonly RuntimeArtifact[]
}

export interface RuntimeGeneration {
  readonly root: string
  /** Command folders of other generations, which must not stay on `PATH`. */
  readonly obsoletePathDirectories: readonly string[]
}

export function runtimeGenerationPlan(
  kind: RuntimeGenerationKind,
  platform: DesktopPlatform,
  folders: readonly string[],
  artifacts: readonly RuntimeArtifact[],
): RuntimeGenerationPlan {
  const directories = folders.toSorted()
  const sorted = artifacts.toSorted((a, b) => (a.relativePath < b.relativePath ? -1 : 1))
  const heading = { schemaVersion: SCHEMA_VERSION, kind, platform }
  const files = sorted.map(({ relativePath, contents, mode }) => ({ path: relativePath, contents, mode }))
  const contentHash = sha256(JSON.stringify({ ...heading, directories, files }))

  const digests = files.map(({ path, contents, mode }) => ({ path, sha256: sha256(contents), mode }))
  const manifest = {
    relativePath: '.generation.json',
    contents: `${JSON.stringify({ ...heading, contentHash, files: digests }, null, 2)}\n`,
    mode: PRIVATE_FILE_MODE,
  }
  return { kind, platform, contentHash, directories, artifacts: [manifest, ...sorted] }
}

/** Reuses a generation only if it is exactly what would be written now. */
export function installRuntimeGeneration(stateDir: string, plan: RuntimeGenerationPlan): RuntimeGeneration {
  const generations = join(stateDir, 'generations')
  preparePrivateDirectory(stateDir)
  preparePrivateDirectory(generations)

  const names = readdirSync(generations).sort()
  const reusable = names.find(
    (name) =>
      GENERATION_NAME.exec(name)?.[1] === plan.contentHash &&
      attempt(() => matchesPlan(join(generations, name), plan)),
  )
  // Before there were generations, the commands lay in the state folder itself.
  const others = [
    stateDir,
    ...names.filter((name) => name !== reusable).map((name) => join(generations, name)),
  ]
  return {
    root: reusable ? join(generations, reusable) : publish(generations, plan),
    obsoletePathDirectories: others.flatMap((root) => [
      join(root, PUBLIC_COMMANDS),
      join(root, PRIVATE_COMMANDS),
    ]),
  }
}

function preparePrivateDirectory(directory: string): void {
  ensurePrivateDirectory(directory, () =>
    desktopError(`command runtime path is not a private directory: ${directory}`),
  )
}

function matchesPlan(root: string, { directories, artifacts }: RuntimeGenerationPlan): boolean {
  const folders = ['.', ...directories].map((directory) => join(root, directory))
  if (!folders.every((folder) => lstatSync(folder).isDirectory())) return false
  // With every planned entry present, one more means that something was added.
  const entries = folders.flatMap((folder) => readdirSync(folder))
  return (
    entries.length === directories.length + artifacts.length &&
    artifacts.every(({ relativePath, contents, mode }) => {
      const path = join(root, relativePath)
      const stats = lstatSync(path)
      return stats.isFile() && hasMode(stats, mode) && readFileSync(path, 'utf8') === contents
    })
  )
}

/** The rename makes a generation either absent or complete. */
function publish(generations: string, plan: RuntimeGenerationPlan): string {
  const staging = join(generations, `.staging.${process.pid}.${randomUUID()}`)
  const root = join(generations, `${plan.contentHash}-${randomUUID()}`)
  mkdirSync(staging, PRIVATE_DIRECTORY_MODE)
  try {
    for (const directory of plan.directories) mkdirSync(join(staging, directory), PRIVATE_DIRECTORY_MODE)
    for (const file of plan.artifacts) createFile(join(staging, file.relativePath), file.contents, file.mode)
    renameSync(staging, root)
    return root
  } catch (cause) {
    discard(staging)
    throw cause
  }
}

function discard(staging: string): void {
  try {
    removeTree(staging)
  } catch (cause) {
    const code = errorCode(cause)
    const leftover = `${JSON.stringify(staging)}${code ? ` (${code})` : ''}`
    attempt(() =>
      process.stderr.write(`${DESKTOP_PACKAGE_NAME}: deferred command runtime cleanup for ${leftover}\n`),
    )
  }
}
