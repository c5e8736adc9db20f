/*
 * Checks where `deploymentPresetRoot` looks for presets, with and without an enclosing archive.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { deploymentPresetRoot } from './preset-root.ts'

test('takes the presets from beside the archive, never from inside it', () => {
  // The search climbs from `lib` to `app.asar`, then takes that archive's sibling.
  expect(deploymentPresetRoot({ moduleUrl: 'file:///opt/resources/app.asar/lib/profile.js' })).toBe(
    '/opt/resources/presets',
  )
})

test('finds the shipped presets in a checkout', () => {
  expect(existsSync(join(deploymentPresetRoot(), 'standard/preset.yml'))).toBe(true)
})
