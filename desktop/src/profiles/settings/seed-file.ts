// A seed runs in the Host before the framework has opened the settings document, so it needs no lock.
import { isUtf8 } from 'node:buffer'
import { statSync } from 'node:fs'
import { readFileSync } from '../../base/patient-files.ts'
import { PRIVATE_FILE_MODE } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { errorCode } from '../../contracts/errors.ts'
import { writeAtomically } from '../state/atomic-write.ts'

/**
 * Only a missing document is empty: any other taken for empty would be replaced by the seed alone.
 * Nothing for bytes that would not survive being decoded and written back.
 */
export function readSeedDocument(path: string): string | undefined {
  try {
    const bytes = readFileSync(path)
    return isUtf8(bytes) ? bytes.toString() : undefined
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return ''
    throw cause
  }
}

export function writeSeedDocument(path: string, text: string): Promise<void> {
  const mode = attempt(() => statSync(path).mode & 0o777) ?? PRIVATE_FILE_MODE
  return writeAtomically(path, text, mode)
}
