// A packager run that only wraps a prepackaged application has no application of its own for the fuse
// gate to examine, and its command line cannot set a hook to nothing. This hook takes the gate's place,
// once, and only for a run that the A/B build has authorized, so it cannot take a release past the gate.
import { existsSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { readJsonFile } from '../../src/base/json-file.ts'
import { isOneOf, isRecord } from '../../src/contracts/records.ts'
import { PACKAGE_ROOT } from '../package-root.ts'
import { ARCHIVE_PATH, LABEL_PATTERN, laboratoryRoot, SHARED_APPLICATION } from './layout.ts'
import type { WindowsNsisAbVariant } from './manifest.ts'

export const NSIS_AB_HOOK_AUTHORIZATION_FILE = '.tovu-nsis-ab-after-all.json'
export const NSIS_AB_HOOK_TOKEN_ENV = 'TOVU_NSIS_AB_PREPACKAGED_HOOK_TOKEN'
/** As the packager is told of this module: relative to the package. */
export const NSIS_AB_HOOK_MODULE = './scripts/installer-lab/prepackaged-hook.ts'

const TOKEN_PATTERN = /^[0-9a-f]{32}$/

export interface NsisAbHookAuthorization {
  readonly schemaVersion: 1
  readonly token: string
  readonly variant: WindowsNsisAbVariant
  readonly prepackaged: string
}

export interface NsisAbPrepackagedBuildResult {
  readonly outDir: string
}

export interface NsisAbPrepackagedHookOptions {
  readonly desktopRoot?: string
  readonly env?: NodeJS.ProcessEnv
}

/** Authorizes the hook for one packager run, which fails unless the hook has accepted it. */
export function withHookAuthorization(
  outDir: string,
  authorization: NsisAbHookAuthorization,
  runPackager: () => void,
): void {
  if (!TOKEN_PATTERN.test(authorization.token)) {
    throw new Error('NSIS A/B hook token source must return 32 lowercase hexadecimal characters')
  }
  const path = join(outDir, NSIS_AB_HOOK_AUTHORIZATION_FILE)
  writeFileSync(path, `${JSON.stringify(authorization)}\n`, { flag: 'wx' })
  runPackager()
  if (existsSync(path)) {
    throw new Error(
      `NSIS A/B ${authorization.variant} builder did not consume its one-time afterAll authorization`,
    )
  }
}

/** Returns the further artifacts to publish, of which there are none. */
export default function verifyNsisAbPrepackagedBuild(
  result: NsisAbPrepackagedBuildResult,
  { desktopRoot = PACKAGE_ROOT, env = process.env }: NsisAbPrepackagedHookOptions = {},
): string[] {
  const laboratory = realpathSync(laboratoryRoot(realpathSync(desktopRoot)))
  const outDir = realpathSync(result.outDir)
  const [labelFolder, variant] = [dirname(outDir), basename(outDir)]
  const inLaboratory = dirname(labelFolder) === laboratory && LABEL_PATTERN.test(basename(labelFolder))
  if (!inLaboratory || !isOneOf(['direct', 'staged'], variant)) {
    throw new Error(
      `refusing to skip the packaged-runtime gate outside an NSIS A/B artifact build: ${outDir}`,
    )
  }

  const token = env[NSIS_AB_HOOK_TOKEN_ENV] ?? ''
  if (!TOKEN_PATTERN.test(token)) throw refusal('token is missing or malformed')
  const path = join(outDir, NSIS_AB_HOOK_AUTHORIZATION_FILE)
  const granted = readAuthorization(path)
  if (
    !isRecord(granted) ||
    granted.schemaVersion !== 1 ||
    granted.token !== token ||
    granted.variant !== variant
  ) {
    throw refusal('does not match this build')
  }
  if (!isSharedApplication(granted.prepackaged, labelFolder)) {
    throw refusal('does not name the verified shared application')
  }
  assertNoUnpackedApplications(outDir)

  rmSync(path)
  return []
}

function readAuthorization(path: string): unknown {
  try {
    return readJsonFile(path)
  } catch (cause) {
    throw refusal('is missing or unreadable', { cause })
  }
}

function isSharedApplication(named: unknown, labelFolder: string): boolean {
  const shared = realpathSync(join(labelFolder, SHARED_APPLICATION))
  return typeof named === 'string' && realpathSync(named) === shared && existsSync(join(shared, ARCHIVE_PATH))
}

/** An application here would be one that the packager made afresh and that no gate has seen. */
function assertNoUnpackedApplications(outDir: string): void {
  const names = readdirSync(outDir, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && entry.name.endsWith('-unpacked'))
    .map((entry) => entry.name)
  if (names.length === 0) return
  throw new Error(
    `NSIS A/B installer-only output unexpectedly contains unpacked applications: ${names.join(', ')}`,
  )
}

function refusal(reason: string, options?: ErrorOptions): Error {
  return new Error(`NSIS A/B prepackaged hook authorization ${reason}`, options)
}
