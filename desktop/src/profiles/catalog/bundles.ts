import { PROFILE_TEMPLATES, type ProfileTemplate } from '@tarnel-ai/tovu-app-boot'
import { desktopError } from '../../contracts/errors.ts'
import { isRecord, isStringList } from '../../contracts/records.ts'

export const BASE_BUNDLE = '@tarnel-ai/tovu-base'
export const WEB_APP_BUNDLE = '@tarnel-ai/tovu-web-app'
/** Earlier releases listed the desktop layer as this bundle. */
export const OBSOLETE_DESKTOP_BUNDLE = '@tarnel-ai/tovu-desktop-app'

export const MALFORMED_BUNDLE_LIST = 'tovu.profile.bundles must be an array of package names'

export function webProfileTemplate(): ProfileTemplate {
  const template = PROFILE_TEMPLATES.web
  if (!template) throw desktopError('installed tovu-app-boot has no web profile template')
  return template
}

/** One section of a manifest's `tovu` field, empty when there is none. Its values are as the user left them. */
export function manifestSection(manifest: unknown, name: string): Record<string, unknown> {
  const section = isRecord(manifest) && isRecord(manifest.tovu) ? manifest.tovu[name] : undefined
  return isRecord(section) ? section : {}
}

/** The manifest's bundles in order; nothing when the list is malformed. */
export function declaredBundles(manifest: unknown): string[] | undefined {
  const { bundles = [] } = manifestSection(manifest, 'profile')
  return isStringList(bundles) ? bundles : undefined
}

export function requireDeclaredBundles(manifest: unknown): string[] {
  const bundles = declaredBundles(manifest)
  if (!bundles) throw desktopError(MALFORMED_BUNDLE_LIST)
  return bundles
}
