/*
 * Deletes the whole build output folder; a folder already missing is no error.
 */
import { rmSync } from 'node:fs'
import { OUTPUT_ROOT } from '../package-root.ts'

rmSync(OUTPUT_ROOT, { recursive: true, force: true })
