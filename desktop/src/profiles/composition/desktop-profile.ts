/*
 * Keeps the desktop profile in the home in order: creates it when it has no manifest, then brings
 * its bundle list and reload setting back in line with the Web template.
 */
import { isDeepStrictEqual } from 'node:util'
import {
  initProfile,
  readProfileManifest,
  resolveProfileDir,
  writeProfileManifest,
} from '@tarnel-ai/tovu-app-boot'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { DESKTOP_PACKAGE_NAME, DESKTOP_PACKAGE_NAMES } from '../../base/identity.ts'
import { isRecord } from '../../contracts/records.ts'
import {
  manifestSection,
  OBSOLETE_DESKTOP_BUNDLE,
  requireDeclaredBundles,
  webProfileTemplate,
} from '../catalog/bundles.ts'
import { hasManifest } from '../catalog/discovery.ts'
import { DESKTOP_PROFILE_NAME } from '../catalog/profile-name.ts'

const WEB_TEMPLATE = webProfileTemplate()

/** The framework's Web bundles, then the user's own. The desktop layer is never listed: composition adds it. */
export function desktopBundleList(current: readonly string[]): string[] {
  const notTheUsers = new Set([...WEB_TEMPLATE.bundles, ...DESKTOP_PACKAGE_NAMES, OBSOLETE_DESKTOP_BUNDLE])
  // Filtering the template's names out of the current list avoids duplicates and puts them first.
  // The user's bundles keep their order.
  return [...WEB_TEMPLATE.bundles, ...current.filter((bundle) => !notTheUsers.has(bundle))]
}

/** Creates or repairs the launcher's own profile, and returns its folder. */
export function ensureDesktopProfile(home: string = resolveTovuHome()): string {
  const { patchReload } = WEB_TEMPLATE
  const dir = resolveProfileDir(DESKTOP_PROFILE_NAME, home)
  // A new profile goes through the repair below as well, so both cases end in the same state.
  if (!hasManifest(dir)) initProfile(dir, WEB_TEMPLATE.bundles, patchReload)

  const manifest = readProfileManifest(DESKTOP_PACKAGE_NAME, dir)
  const stored = manifestSection(manifest, 'profile')
  const profile = { ...stored, bundles: desktopBundleList(requireDeclaredBundles(manifest)), patchReload }
  // Writes only when something differs, so an ordinary start leaves the file alone. Other keys of
  // the manifest and its sections are kept.
  if (!isDeepStrictEqual(profile, stored)) {
    writeProfileManifest(dir, {
      ...manifest,
      tovu: { ...(isRecord(manifest.tovu) && manifest.tovu), profile },
    })
  }
  return dir
}
