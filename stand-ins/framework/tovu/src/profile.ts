/*
 * Finds a profile's folder and gathers the patches that make it up. `openProfile` creates the
 * folder from a template where needed, `bundlesOf` reads the bundle names from its manifest, and
 * `loadLayers` resolves each name to a patch file before adding the profile's and the home's.
 * Callers rely on the order of those layers.
 */
import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import {
  initProfile,
  loadOptionalPatches,
  loadOverlayPatches,
  PROFILE_PATCH_FILENAME,
  PROFILE_TEMPLATES,
  readProfileManifest,
  resolveProfileDir,
} from '@tarnel-ai/tovu-app-boot'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import v from '@tarnel-ai/vettle'

export const NAME = 'tovu'

/**
 * A missing or null list counts as no bundles, while a value of another type throws an error that
 * names its path.
 */
const Bundles = v.array(v.string()).default([])

/** The profile's folder. A profile that has a template is created on first use. */
export function openProfile(name: string): string {
  const dir = resolveProfileDir(name, resolveTovuHome())
  // The manifest marks a profile as existing, not the folder, so an empty folder is still filled
  // from the template.
  if (existsSync(join(dir, 'package.json'))) return dir
  const template = PROFILE_TEMPLATES[name]
  if (!template) throw new Error(`there is no profile "${name}"`)
  initProfile(dir, template.bundles, template.patchReload)
  return dir
}

export function bundlesOf(dir: string): string[] {
  return Bundles(readProfileManifest(NAME, dir).tovu?.profile?.bundles, 'tovu.profile.bundles')
}

/** The patch file of the package in this folder, if it is a bundle. */
export function bundlePatchOf(packageDir: string): string | undefined {
  const path = join(packageDir, 'package.json')
  // A missing file gives false and a missing field gives undefined. Neither is a string, so both
  // end as undefined.
  const patch: unknown = existsSync(path) && JSON.parse(readFileSync(path, 'utf8')).tovu?.bundle?.patch
  return typeof patch === 'string' ? join(packageDir, patch) : undefined
}

/** The patches of each bundle, then the profile's own, then the home's. */
export function loadLayers(dir: string): { label: string; patches: Patch[] }[] {
  const bundles = bundlesOf(dir).map((label) => {
    // The profile's own packages take precedence. After them come the folders Node would search
    // from this module, so a bundle installed beside the command is found as well.
    const folders = [
      join(dir, 'node_modules'),
      ...(createRequire(import.meta.url).resolve.paths(label) ?? []),
    ]
    // A package that declares no bundle patch does not end the search; the next folder is tried.
    const patch = folders.map((folder) => bundlePatchOf(join(folder, label))).find(Boolean)
    if (!patch) throw new Error(`${label} is not an installed bundle`)
    return { label, patches: loadOverlayPatches(NAME, patch) }
  })
  const files = [dir, resolveTovuHome()].map((folder) => join(folder, PROFILE_PATCH_FILENAME))
  return [...bundles, ...files.map((label) => ({ label, patches: loadOptionalPatches(NAME, label) ?? [] }))]
}
