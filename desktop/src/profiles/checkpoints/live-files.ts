// The files that a checkpoint is taken from and restored to.
import { realpathSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readFileSync, unlinkSync } from '../../base/patient-files.ts'
import { sha256 } from '../../base/sha256.ts'
import { examine } from '../../base/state-file.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { CheckpointFileCaps, ProfileCheckpointFileName, ProfileCheckpointFileRecord } from './format.ts'

export interface LiveRoots {
  readonly profileDir: string
  readonly homeDir: string
}

/** A record with the very bytes that it describes: the running Host may rewrite the file at any moment. */
export interface CapturedFile {
  readonly record: ProfileCheckpointFileRecord
  readonly content?: Buffer
}

/** Refuses a linked parent folder, through which a restore would write somewhere else. */
export function livePath({ profileDir, homeDir }: LiveRoots, name: ProfileCheckpointFileName): string {
  const path = name.startsWith('home/') ? join(homeDir, name.slice('home/'.length)) : join(profileDir, name)
  const parent = examine(dirname(path))
  if (!parent) return path
  if (!parent.isDirectory()) throw desktopError(`checkpoint target parent must be a real directory: ${name}`)
  // Only for its failure: the path stays as it was given.
  realpathSync(dirname(path))
  return path
}

export function readLiveFile(
  roots: LiveRoots,
  name: ProfileCheckpointFileName,
  caps: CheckpointFileCaps,
): CapturedFile {
  const path = livePath(roots, name)
  const stats = examine(path)
  if (!stats) return { record: { name, present: false } }
  if (!stats.isFile()) throw desktopError(`checkpoint entry must be a regular file: ${name}`)
  const content = stats.size <= caps[name] ? readFileSync(path) : undefined
  // Checked twice, as a record over the cap would make its slot unreadable.
  if (!content || content.length > caps[name])
    throw desktopError(`profile checkpoint file is too large: ${name}`)
  const mode = stats.mode & 0o777
  return { record: { name, present: true, sha256: sha256(content), size: content.length, mode }, content }
}

export function removeLiveFile(path: string, name: ProfileCheckpointFileName): void {
  const stats = examine(path)
  if (!stats) return
  if (!stats.isFile()) throw desktopError(`cannot remove unsafe profile entry: ${name}`)
  unlinkSync(path)
}
