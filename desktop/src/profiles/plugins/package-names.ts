import { DESKTOP_PACKAGE_NAMES } from '../../base/identity.ts'
import { OBSOLETE_DESKTOP_BUNDLE, webProfileTemplate } from '../catalog/bundles.ts'

const PACKAGE_NAME_PATTERN = /^(?:@[a-z0-9][a-z0-9._-]*\/)?[a-z0-9][a-z0-9._-]*$/
const MAX_PACKAGE_NAME_LENGTH = 214

/** The product's own bundles, present and past. Composition alone decides about them. */
const IMMUTABLE_BUNDLES: ReadonlySet<string> = new Set([
  ...webProfileTemplate().bundles,
  OBSOLETE_DESKTOP_BUNDLE,
  ...DESKTOP_PACKAGE_NAMES,
  'tovu-community-market',
])

export function isSafePackageName(name: unknown): name is string {
  return typeof name === 'string' && name.length <= MAX_PACKAGE_NAME_LENGTH && PACKAGE_NAME_PATTERN.test(name)
}

export function isSafePackageList(value: unknown, maxLength: number): value is string[] {
  return Array.isArray(value) && value.length <= maxLength && value.every(isSafePackageName)
}

/** Whether the user may switch the bundle off. */
export function desktopPluginBundleMutable(packageName: string): boolean {
  return isSafePackageName(packageName) && !IMMUTABLE_BUNDLES.has(packageName)
}

/** A stored name that is not mutable has no effect. */
export function isBundleDisabled(packageName: string, disabledBundles: ReadonlySet<string>): boolean {
  return desktopPluginBundleMutable(packageName) && disabledBundles.has(packageName)
}

export function activeDesktopProfileLayers<Layer extends { readonly packageName: string }>(
  profile: { readonly layers: readonly Layer[] },
  disabledBundles: ReadonlySet<string>,
): Layer[] {
  return profile.layers.filter((layer) => !isBundleDisabled(layer.packageName, disabledBundles))
}
