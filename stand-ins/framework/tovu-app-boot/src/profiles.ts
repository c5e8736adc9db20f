/*
 * Locates, creates and reads profiles, which are folders below `profiles` in the home. A profile
 * name is first turned into a folder path, which the other functions take as given. Creation fills
 * in missing files and leaves existing ones alone, and both it and later changes store the
 * manifest through `writeProfileManifest`.
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { failure, isMap } from './documents.ts'

export type ProfilePatchReload = 'live' | 'startup'

export interface ProfileTemplate {
  readonly bundles: readonly string[]
  readonly patchReload: ProfilePatchReload
}

/** Reading checks only that the manifest is a map: its readers judge the profile's fields. */
export interface ProfileManifest {
  [key: string]: unknown
  name?: string
  dependencies?: Record<string, string>
  tovu?: {
    [key: string]: unknown
    profile?: { [key: string]: unknown; bundles?: unknown; patchReload?: unknown }
  }
}

export interface ProfileLayer {
  packageName: string
  packageDir: string
  patchPath: string
  patches: Patch[]
}

export interface Profile {
  name: string
  dir: string
  layers: ProfileLayer[]
  patchPath: string
  patches: Patch[]
  patchReload: ProfilePatchReload
}

export const PROFILE_PATCH_FILENAME = 'korvel.patch.yml'
export const DEFAULT_PROFILE_PATCH_RELOAD: ProfilePatchReload = 'live'

/**
 * Without a prototype, looking up a name such as `constructor` gives undefined instead of an
 * inherited member.
 */
export const PROFILE_TEMPLATES: Readonly<Record<string, ProfileTemplate>> = Object.assign(
  Object.create(null),
  {
    web: { bundles: ['@tarnel-ai/tovu-base', '@tarnel-ai/tovu-web-app'], patchReload: 'live' },
    headless: { bundles: ['@tarnel-ai/tovu-base'], patchReload: 'startup' },
  },
)

export function resolveProfileDir(name: string, home: string = resolveTovuHome()): string {
  // The name must stay a single folder directly below `profiles`. `node_modules` is taken there by
  // the links that the profiles share.
  if (/[\\/]/.test(name) || ['', '.', '..', 'node_modules'].includes(name)) {
    throw new Error(`invalid profile name ${JSON.stringify(name)}`)
  }
  return join(home, 'profiles', name)
}

/** Writes whichever of the profile's three files is missing. */
export function initProfile(
  dir: string,
  bundles: readonly string[],
  patchReload: ProfilePatchReload = DEFAULT_PROFILE_PATCH_RELOAD,
): void {
  mkdirSync(dir, { recursive: true })
  const files = {
    'pnpm-workspace.yaml': 'packages:\n  - .\n\nnodeLinker: hoisted\nautoInstallPeers: false\n',
    [PROFILE_PATCH_FILENAME]: '[]\n',
  }
  for (const [file, text] of Object.entries(files)) {
    // An existing file may hold the user's changes, so a repeated call must not overwrite it.
    if (!existsSync(join(dir, file))) writeFileSync(join(dir, file), text)
  }
  // Handled apart from the files above because the manifest is built from the arguments; for an
  // existing profile, `bundles` and `patchReload` therefore have no effect.
  if (existsSync(join(dir, 'package.json'))) return
  writeProfileManifest(dir, {
    name: `tovu-profile-${basename(dir)}`,
    private: true,
    dependencies: {},
    tovu: { profile: { bundles, patchReload } },
  })
}

export function readProfileManifest(name: string, dir: string): ProfileManifest {
  const path = join(dir, 'package.json')
  try {
    const manifest: unknown = JSON.parse(readFileSync(path, 'utf8'))
    if (isMap(manifest)) return manifest
    // Reached for valid JSON such as `[]` or `null`. The catch below adds the profile's path to
    // this error as well.
    throw new Error('it must hold a JSON object')
  } catch (cause) {
    throw failure(`${name}: failed to read profile manifest ${path}`, cause)
  }
}

export function writeProfileManifest(dir: string, manifest: ProfileManifest): void {
  // Lies in the same folder as the manifest, so that the rename replaces it in one step and a
  // reader does not meet half a file. The process id keeps two processes from writing the same
  // temporary file.
  const temporary = join(dir, `.package.json.${process.pid}`)
  writeFileSync(temporary, `${JSON.stringify(manifest, null, 2)}\n`)
  renameSync(temporary, join(dir, 'package.json'))
}
