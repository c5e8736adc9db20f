// The manifest binds the two installers of a pair to the one application that both wrap.
import { dirname, resolve } from 'node:path'
import { liesBelow } from '../../src/base/containment.ts'
import type { WindowsNsisAbArtifactIdentity, WindowsNsisAbTreeIdentity } from './identity.ts'

/**
 * A manifest with any other number is refused before its fields are looked at.
 */
export const WINDOWS_NSIS_AB_SCHEMA_VERSION = 2
/** The release that our patch is written for. Pairs from different releases cannot be compared. */
export const WINDOWS_NSIS_AB_BUILDER_VERSION = '26.17.0'

/**
 * `none` goes with a check that was not skipped, and the other three with one that was; the reader
 * enforces this pairing.
 */
export const SKIP_CHECK_SOURCES = [
  'none',
  '--skip-check',
  'TOVU_PACKAGE_CHECK_ALREADY_RAN',
  '--skip-check + TOVU_PACKAGE_CHECK_ALREADY_RAN',
] as const
export type WindowsNsisAbSkipCheckSource = (typeof SKIP_CHECK_SOURCES)[number]

/**
 * The reader compares these fields strictly, so a manifest that differs in one of them is refused.
 */
export const UNSIGNED_BUILD = {
  state: 'unsigned',
  signExecutable: false,
  cscIdentityAutoDiscovery: false,
  signingSecretsRemoved: true,
} as const

/**
 * These values are written into a manifest and also expected on reading, so changing one makes
 * existing manifests unreadable.
 */
export const VARIANT_BUILDERS = {
  direct: { extraction: 'patched-direct-extract', builder: 'workspace-resolution' },
  staged: { extraction: 'packager-default-staged-copy', builder: 'isolated-single-hunk-reversal' },
} as const
export type WindowsNsisAbVariant = keyof typeof VARIANT_BUILDERS

type VariantRecord<Variant extends WindowsNsisAbVariant> = (typeof VARIANT_BUILDERS)[Variant] & {
  readonly installer: WindowsNsisAbArtifactIdentity
}

export interface WindowsNsisAbManifest {
  readonly schemaVersion: typeof WINDOWS_NSIS_AB_SCHEMA_VERSION
  readonly createdAt: string
  readonly appVersion: string
  readonly packagerVersion: typeof WINDOWS_NSIS_AB_BUILDER_VERSION
  readonly provenance: {
    /**
     * The opposite of skipCheck.requested: either the gate ran or its omission was asked for.
     */
    readonly gateRan: boolean
    readonly skipCheck: { readonly requested: boolean; readonly source: WindowsNsisAbSkipCheckSource }
    readonly signing: typeof UNSIGNED_BUILD
  }
  readonly application: {
    readonly directory: string
    readonly tree: WindowsNsisAbTreeIdentity
    readonly resources: WindowsNsisAbTreeIdentity
    readonly appArchive: WindowsNsisAbArtifactIdentity
    /**
     * An explicit null says that the application has no unpacked folder; leaving the key out is
     * refused.
     */
    readonly unpacked: WindowsNsisAbTreeIdentity | null
  }
  readonly variants: {
    readonly direct: VariantRecord<'direct'>
    readonly staged: VariantRecord<'staged'> & { readonly extractTemplateSha256: string }
  }
}

/** The absolute form of a path that a manifest stores. Links are not resolved. */
export function resolveWindowsNsisAbPath(manifestPath: string, storedPath: string): string {
  const root = resolve(dirname(manifestPath))
  // resolve discards the root when the stored path is absolute, and `..` can climb out of it. With
  // a manifest in `/a`, `x/../../b` becomes `/b` and is refused below.
  const target = resolve(root, storedPath)
  if (!liesBelow(root, target)) throw new Error(`Windows NSIS A/B path escapes its manifest: ${storedPath}`)
  return target
}
