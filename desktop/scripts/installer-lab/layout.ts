// Where one build of a pair puts what: `dist/nsis-ab/<label>/`, and below it the names here.
import { join } from 'node:path'
import { APPLICATION_ARCHIVE, UNPACKED_ARCHIVE } from '../../src/base/application-archive.ts'
import { WINDOWS_APPLICATION_FOLDER } from '../packaging/artifacts/windows-artifacts.ts'

export const LABEL_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/

export const PREPACKAGED_FOLDER = 'prepackaged'
export const SHARED_APPLICATION = `${PREPACKAGED_FOLDER}/${WINDOWS_APPLICATION_FOLDER}`
export const STAGED_BUILDER_FOLDER = '.staged-builder'
export const MANIFEST_FILE = 'nsis-ab-manifest.json'

// Relative to an application folder, whether prepackaged or installed.
export const RESOURCES_PATH = 'resources'
export const ARCHIVE_PATH = `${RESOURCES_PATH}/${APPLICATION_ARCHIVE}`
export const UNPACKED_PATH = `${RESOURCES_PATH}/${UNPACKED_ARCHIVE}`

export function laboratoryRoot(desktopRoot: string): string {
  return join(desktopRoot, 'dist', 'nsis-ab')
}
