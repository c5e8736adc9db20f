/*
 * Locates the framework's manifest by Node's module resolution, starting from the given module,
 * and returns its version once size, identity and form have been checked. A failed check throws a
 * desktop error, whereas a failed resolution throws Node's own error.
 */
import { statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { readJsonFile } from '../../base/json-file.ts'
import { isCanonicalSemVer } from '../../base/semver.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'

const FRAMEWORK_PACKAGE = '@tarnel-ai/tovu'
const MAX_MANIFEST_BYTES = 1024 * 1024

/** The version of the framework that this installation carries. */
export function tovuProductVersion(moduleUrl: string | URL = import.meta.url): string {
  const manifest = readManifest(createRequire(moduleUrl).resolve(`${FRAMEWORK_PACKAGE}/package.json`))
  // Resolution goes by folder name, so the name that the manifest declares is compared as well.
  if (!isRecord(manifest) || manifest.name !== FRAMEWORK_PACKAGE) {
    throw desktopError('installed Tovu package manifest has an invalid identity')
  }
  if (typeof manifest.version !== 'string')
    throw desktopError('installed Tovu package manifest has no version')
  if (!isCanonicalSemVer(manifest.version)) {
    throw desktopError('installed Tovu package version is not canonical Semantic Versioning')
  }
  return manifest.version
}

function readManifest(path: string): unknown {
  // The size is read before the content, so an oversized file is not loaded into memory. A file of
  // exactly 1,048,576 bytes still passes.
  if (statSync(path).size > MAX_MANIFEST_BYTES)
    throw desktopError('installed Tovu package manifest is too large')
  try {
    return readJsonFile(path)
  } catch (cause) {
    // The original error stays attached as the cause.
    throw desktopError(`cannot read installed Tovu package manifest: ${errorMessage(cause)}`, { cause })
  }
}
