/*
 * Exports diagnostics from a small temporary folder, then proves that the ZIP exists and holds the
 * crash dump. The archive is read back inside the fixture's body, because the folder is removed
 * afterwards.
 */
import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import yauzl from 'yauzl'
import { readFileSync } from '../base/patient-files.ts'
import { exportDiagnosticsZip } from '../diagnostics/archive/export.ts'
import { check, withFixture } from './checks.ts'

/**
 * Serves as fixture path and as expected entry name, so the export must keep the subfolder and the
 * forward slashes.
 */
const CRASH_DUMP = 'crash-dumps/pending/packaged-smoke.dmp'

const FIXTURE = {
  'logs/tovu-2000-01-01.log': 'packaged worker smoke\n',
  [CRASH_DUMP]: 'packaged crash dump smoke\n',
}

/** The export starts its worker thread from a path inside the archive. */
export function checkDiagnosticsWorker(): Promise<void> {
  return withFixture('tovu-packaged-diagnostics-', FIXTURE, async (root) => {
    const userData = join(root, 'user-data')
    // The fixture creates only folders that hold files, so this empty one is made by hand.
    mkdirSync(userData)
    const archive = await exportDiagnosticsZip(join(root, 'logs'), userData, {
      appVersion: 'packaged-smoke',
      maxEvidenceBytes: 1024,
      crashDumpsDir: join(root, 'crash-dumps'),
    })
    check(existsSync(archive), `diagnostic Worker produced no archive at ${archive}`)
    check(await zipContains(archive, CRASH_DUMP), `diagnostic Worker omitted ${CRASH_DUMP}`)
  })
}

/** From memory, so that no open file keeps Windows from removing the folder. */
async function zipContains(path: string, name: string): Promise<boolean> {
  const zip = await yauzl.fromBufferPromise(readFileSync(path))
  for await (const entry of zip.eachEntry()) if (entry.fileName === name) return true
  return false
}
