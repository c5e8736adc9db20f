/*
 * Runs the version lookup against manifests written to temporary folders, one accepted and four
 * refused for different reasons.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { tovuProductVersion } from './framework-version.ts'

function versionOf(fields: object): string {
  // The given fields are spread last, so a case can replace the valid name.
  const manifest = JSON.stringify({ name: '@tarnel-ai/tovu', ...fields })
  // Resolution needs only the folder of `main.js`, so that file is not created.
  return tovuProductVersion(
    join(temporaryFolder({ 'node_modules/@tarnel-ai/tovu/package.json': manifest }), 'main.js'),
  )
}

test('accepts only a canonical version from the framework itself', () => {
  expect(versionOf({ version: '0.1.2-alpha.7' })).toBe('0.1.2-alpha.7')
  expect(() => versionOf({ version: 'v0.1.2' })).toThrow('not canonical')
  expect(() => versionOf({ name: 'other', version: '0.1.2' })).toThrow('invalid identity')
  expect(() => versionOf({})).toThrow('has no version')
  // The padding alone reaches the limit, and the rest of the JSON exceeds it.
  expect(() => versionOf({ padding: 'x'.repeat(1024 * 1024) })).toThrow('too large')
})
