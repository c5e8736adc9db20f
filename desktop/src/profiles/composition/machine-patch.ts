// The patch file of the Kelmar home, which applies to every profile in it.
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import { loadOptionalPatches, PROFILE_PATCH_FILENAME } from '@tarnel-ai/tovu-app-boot'
import { parseAllDocuments } from 'yaml'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { readFileSync } from '../../base/patient-files.ts'
import { attempt } from '../../contracts/attempt.ts'
import { DESKTOP_PACKAGE_URL } from '../resolution/installation.ts'
import { findOverlayPackage } from '../resolution/package-overlay.ts'
import { packageNameFromSpecifier } from '../resolution/specifiers.ts'
import { withoutInsertedRows } from './patch-filters.ts'
import type { SkippedOptionalEntry } from './prepared-profile.ts'

const OPTIONAL_CLIENT_PACKAGE = /^(?:@[^/]+\/)?tovu-client-ui-/

export function loadDesktopMachinePatches(home: string): Patch[] {
  const path = join(home, PROFILE_PATCH_FILENAME)
  // The framework wants a list even of a file that someone has emptied or commented out.
  if (attempt(() => saysNothing(readFileSync(path, 'utf8')))) return []
  return loadOptionalPatches(DESKTOP_PACKAGE_NAME, path) ?? []
}

function saysNothing(text: string): boolean {
  const [document, ...further] = parseAllDocuments(text)
  if (!document) return true
  return further.length + document.errors.length + document.warnings.length === 0 && document.toJS() === null
}

/** A client plugin that only another profile has installed must not stop this one. A Host plugin does. */
export function omitUnresolvableOptionalEntries(
  patches: readonly Patch[],
  profilePackageUrl: string,
): { patches: Patch[]; skipped: SkippedOptionalEntry[] } {
  const skipped: SkippedOptionalEntry[] = []
  const kept = withoutInsertedRows(patches, ({ id, name }) => {
    if (typeof name !== 'string') return false
    const packageName = packageNameFromSpecifier(name)
    if (!packageName || !OPTIONAL_CLIENT_PACKAGE.test(packageName)) return false
    if (findOverlayPackage(packageName, { installPackageUrl: DESKTOP_PACKAGE_URL, profilePackageUrl }))
      return false
    skipped.push({ ...(typeof id === 'string' && { id }), name })
    return true
  })
  return { patches: kept, skipped }
}
