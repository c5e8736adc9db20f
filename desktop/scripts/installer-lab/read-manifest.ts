/*
 * Reads a manifest as unknown data and returns it typed once its rules hold. Nested objects are
 * wrapped as labelled sections, so that a message names the broken field by its full path. Small
 * readers check one field and return its value, and the larger checks combine those values into
 * rules that span several fields. File lists are hashed again with the function that builds tree
 * identities, which ties the stored totals and digests to the entries.
 */
import { readJsonFile } from '../../src/base/json-file.ts'
import { isOneOf, isRecord, isWholeNumber } from '../../src/contracts/records.ts'
import { inEnglishOrder } from '../packaging/file-tree.ts'
import {
  identifyListing,
  normalizeWindowsNsisAbRelativePath,
  type WindowsNsisAbFileIdentity,
} from './identity.ts'
import {
  SKIP_CHECK_SOURCES,
  UNSIGNED_BUILD,
  VARIANT_BUILDERS,
  WINDOWS_NSIS_AB_BUILDER_VERSION,
  WINDOWS_NSIS_AB_SCHEMA_VERSION,
  type WindowsNsisAbManifest,
  type WindowsNsisAbVariant,
} from './manifest.ts'

/** A record under validation, with the label that names it in messages. */
interface Section {
  /**
   * A dotted path from the top, such as `manifest.application.tree.files[0]`.
   */
  readonly label: string
  readonly fields: Record<string, unknown>
}

/** Fails with the first broken rule. The manifest proves its own consistency; the disk is not consulted. */
export function readWindowsNsisAbManifest(path: string): WindowsNsisAbManifest {
  const value = readJsonFile(path)
  assertManifest(value, path)
  return value
}

/**
 * The compiler takes this assertion on trust. A field added to the manifest type needs a check
 * here as well, or it would be typed without having been looked at.
 */
function assertManifest(value: unknown, path: string): asserts value is WindowsNsisAbManifest {
  // The version comes first because the checks that follow assume this layout.
  if (!isRecord(value) || value.schemaVersion !== WINDOWS_NSIS_AB_SCHEMA_VERSION) {
    throw new Error(`unsupported Windows NSIS A/B manifest: ${path}`)
  }
  const manifest = section(value, 'manifest')
  text(manifest, 'createdAt')
  text(manifest, 'appVersion')
  if (value.packagerVersion !== WINDOWS_NSIS_AB_BUILDER_VERSION) {
    throw broken(manifest, 'packagerVersion', `must be the pinned release ${WINDOWS_NSIS_AB_BUILDER_VERSION}`)
  }
  checkProvenance(child(manifest, 'provenance'))
  checkApplication(child(manifest, 'application'))
  checkVariants(child(manifest, 'variants'))
}

function checkProvenance(provenance: Section): void {
  const gateRan = flag(provenance, 'gateRan')
  const skipCheck = child(provenance, 'skipCheck')
  const requested = flag(skipCheck, 'requested')
  const { source } = skipCheck.fields
  if (!isOneOf(SKIP_CHECK_SOURCES, source)) throw broken(skipCheck, 'source', 'is unsupported')
  // Two rules in one: a source other than `none` must go with a request, and the gate must have
  // run exactly when nothing was requested. Requested with `--skip-check` and no gate run passes;
  // not requested, `none` and no gate run fails, since both flags are false.
  if (requested !== (source !== 'none') || gateRan === requested) {
    throw new Error(`${provenance.label} gate and skip-check state are inconsistent`)
  }
  if (!includesFields(provenance.fields.signing, UNSIGNED_BUILD)) {
    throw broken(provenance, 'signing', 'must describe the credential-free unsigned build')
  }
}

function checkApplication(application: Section): void {
  checkStoredPath(application, 'directory')
  checkTree(child(application, 'tree'))
  checkTree(child(application, 'resources'))
  checkArtifact(child(application, 'appArchive'))
  // A missing key is undefined and not null, so it goes on to child and fails there as not being
  // an object.
  if (application.fields.unpacked !== null) checkTree(child(application, 'unpacked'))
}

function checkVariants(variants: Section): void {
  const checkVariant = (name: WindowsNsisAbVariant) => {
    // A variant that is absent or not an object fails here too, so it is reported as an unexpected
    // builder identity.
    if (!includesFields(variants.fields[name], VARIANT_BUILDERS[name])) {
      throw broken(variants, name, 'has an unexpected builder identity')
    }
    checkArtifact(child(child(variants, name), 'installer'))
  }
  checkVariant('direct')
  checkVariant('staged')
  digest(child(variants, 'staged'), 'extractTemplateSha256')
}

function checkArtifact(artifact: Section): void {
  checkStoredPath(artifact, 'path')
  count(artifact, 'size')
  digest(artifact, 'sha256')
}

function checkTree(tree: Section): void {
  const treeSha256 = digest(tree, 'treeSha256')
  const fileCount = count(tree, 'fileCount')
  const totalBytes = count(tree, 'totalBytes')
  const listed = tree.fields.files
  // With the length tied to fileCount here, the recomputation below need not compare the count
  // again.
  if (!Array.isArray(listed) || listed.length !== fileCount)
    throw broken(tree, 'files', 'must match fileCount')

  const files: WindowsNsisAbFileIdentity[] = []
  for (const [index, value] of listed.entries()) {
    const file = treeEntry(section(value, `${tree.label}.files[${index}]`))
    const previous = files.at(-1)
    // Zero means the same path twice, so the comparison refuses duplicates along with wrong order.
    // Order matters because the tree digest is taken over the entries in sequence.
    if (previous && inEnglishOrder(previous.path, file.path) >= 0) {
      throw broken(tree, 'files', 'must be uniquely sorted by path')
    }
    files.push(file)
  }

  // The digest covers the entries but not the stated total, so both are compared. Entries of 3 and
  // 5 bytes need a totalBytes of 8.
  const recomputed = identifyListing(files)
  if (recomputed.totalBytes !== totalBytes) throw broken(tree, 'totalBytes', 'does not match files')
  if (recomputed.treeSha256 !== treeSha256) throw broken(tree, 'treeSha256', 'does not match files')
}

function treeEntry(entry: Section): WindowsNsisAbFileIdentity {
  const path = text(entry, 'path')
  if (!isNormalized(path)) throw broken(entry, 'path', 'must use normalized forward slashes')
  const { kind } = entry.fields
  if (kind !== 'file' && kind !== 'symlink') throw broken(entry, 'kind', 'must be file or symlink')
  // Builds a new entry from the four checked fields, so that nothing else in the record reaches
  // the recomputed digest.
  return { path, kind, size: count(entry, 'size'), sha256: digest(entry, 'sha256') }
}

function checkStoredPath(parent: Section, key: string): void {
  if (!isNormalized(text(parent, key)))
    throw broken(parent, key, 'must be a normalized manifest-relative path')
}

/**
 * A bad path fails in one of two ways. `a\b` normalizes to `a/b`, which differs and gives false,
 * while `../a` or an absolute path makes the normalizer throw its own message.
 */
function isNormalized(path: string): boolean {
  return normalizeWindowsNsisAbRelativePath(path) === path
}

/**
 * Further fields in the value are allowed, as a variant also holds its installer. The comparison
 * is by identity, so the expected fields must be plain values and not objects.
 */
function includesFields(value: unknown, expected: Record<string, unknown>): boolean {
  return isRecord(value) && Object.entries(expected).every(([key, field]) => value[key] === field)
}

function section(value: unknown, label: string): Section {
  if (!isRecord(value)) throw new Error(`${label} must be an object`)
  return { label, fields: value }
}

/**
 * A missing key arrives in section as undefined and fails under the label built here.
 */
function child(parent: Section, key: string): Section {
  return section(parent.fields[key], `${parent.label}.${key}`)
}

function text(parent: Section, key: string): string {
  const value = parent.fields[key]
  if (typeof value === 'string' && value !== '') return value
  throw broken(parent, key, 'must be a non-empty string')
}

function digest(parent: Section, key: string): string {
  const value = text(parent, key)
  if (/^[0-9a-f]{64}$/.test(value)) return value
  throw broken(parent, key, 'must be a lowercase SHA-256 digest')
}

function count(parent: Section, key: string): number {
  const value = parent.fields[key]
  if (isWholeNumber(value)) return value
  throw broken(parent, key, 'must be a non-negative safe integer')
}

function flag(parent: Section, key: string): boolean {
  const value = parent.fields[key]
  if (typeof value === 'boolean') return value
  throw broken(parent, key, 'must be a boolean')
}

function broken({ label }: Section, key: string, rule: string): Error {
  return new Error(`${label}.${key} ${rule}`)
}
