/*
 * Anchors the scripts' folders to this module's location, not the working directory.
 */
import { join, resolve } from 'node:path'

export const PACKAGE_ROOT = resolve(import.meta.dirname, '..')
export const OUTPUT_ROOT = join(PACKAGE_ROOT, 'lib')
export const WORKSPACE_ROOT = resolve(PACKAGE_ROOT, '..')
