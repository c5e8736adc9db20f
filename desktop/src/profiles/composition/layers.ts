/*
 * Turns a profile folder into the `Profile` value that the rest of the preparation works on. The
 * manifest gives the list of bundles, these become layers of patches in that order, and the
 * profile's own patch file is read after them. A bundle that fails to load ends the whole load,
 * except the Ferrow one, whose error comes back as text in `frFailure` beside a usable profile.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import {
  DEFAULT_PROFILE_PATCH_RELOAD,
  loadOverlayPatches,
  PROFILE_PATCH_FILENAME,
  PROFILE_TEMPLATES,
  type Profile,
  type ProfileLayer,
  type ProfilePatchReload,
  readProfileManifest,
} from '@tarnel-ai/tovu-app-boot'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readJsonFile } from '../../base/json-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import { manifestSection, requireDeclaredBundles } from '../catalog/bundles.ts'
import { isBundleDisabled } from '../plugins/package-names.ts'
import { DESKTOP_PACKAGE_URL } from '../resolution/installation.ts'
import { resolveOverlayPackage } from '../resolution/package-overlay.ts'
import { FR_PACKAGE_NAME } from './ferrow-bridge.ts'

export function profileManifestUrl(profileDir: string): string {
  return pathToFileURL(join(profileDir, 'package.json')).href
}

/** Nothing of a disabled bundle is read, so disabling a broken one is a way out of a failing start. */
export function loadRecoveryFilteredProfile(
  name: string,
  dir: string,
  disabledBundles: ReadonlySet<string>,
  frEnabled: boolean,
): { profile: Profile; frFailure?: string } {
  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, dir)
  const bundles = requireDeclaredBundles(manifest)
  const patchReload = patchReloadPolicy(name, manifest)
  // The opt-in adds the bridge at the end, so `[a, b]` becomes `[a, b, bridge]`. A manifest that
  // already lists it keeps its place and gets no second copy.
  const selected = frEnabled && !bundles.includes(FR_PACKAGE_NAME) ? [...bundles, FR_PACKAGE_NAME] : bundles

  const layers: ProfileLayer[] = []
  let frFailure: string | undefined
  for (const packageName of selected) {
    const isBridge = packageName === FR_PACKAGE_NAME
    // The bridge answers to `frEnabled` alone: a manifest that names it cannot start it, and
    // `disabledBundles` cannot stop it.
    if (isBridge ? !frEnabled : isBundleDisabled(packageName, disabledBundles)) continue
    try {
      layers.push(loadLayer(packageName, dir))
    } catch (cause) {
      if (!isBridge) throw cause
      frFailure = errorMessage(cause)
    }
  }

  const patchPath = join(dir, PROFILE_PATCH_FILENAME)
  const patches = existsSync(patchPath) ? loadOverlayPatches(DESKTOP_PACKAGE_NAME, patchPath) : []
  return { profile: { name, dir, layers, patchPath, patches, patchReload }, frFailure }
}

/**
 * The manifest's value comes first, then that of the template with the profile's name, then the
 * default. A value that is present but unknown throws and does not fall back.
 */
function patchReloadPolicy(profileName: string, manifest: unknown): ProfilePatchReload {
  const { patchReload } = manifestSection(manifest, 'profile')
  if (patchReload === undefined)
    return PROFILE_TEMPLATES[profileName]?.patchReload ?? DEFAULT_PROFILE_PATCH_RELOAD
  if (isOneOf(['live', 'startup'], patchReload)) return patchReload
  throw desktopError('tovu.profile.patchReload must be "live" or "startup"')
}

function loadLayer(packageName: string, profileDir: string): ProfileLayer {
  const { packageDir, manifestPath } = resolveOverlayPackage(packageName, {
    installPackageUrl: DESKTOP_PACKAGE_URL,
    profilePackageUrl: profileManifestUrl(profileDir),
  }).selected
  const manifest = readJsonFile(manifestPath)
  if (packageName === FR_PACKAGE_NAME && !(isRecord(manifest) && manifest.name === FR_PACKAGE_NAME)) {
    throw desktopError(`selected ${FR_PACKAGE_NAME} bundle has an invalid package identity`)
  }
  const { patch } = manifestSection(manifest, 'bundle')
  // An empty string has to be refused here, since joining it would give the package folder itself
  // as the patch file.
  if (typeof patch !== 'string' || patch === '') {
    throw desktopError(
      `profile bundle ${JSON.stringify(packageName)} declares no tovu.bundle in its package.json`,
    )
  }
  const patchPath = join(packageDir, patch)
  return { packageName, packageDir, patchPath, patches: loadOverlayPatches(DESKTOP_PACKAGE_NAME, patchPath) }
}
