/*
 * Boots the composed profile in a child process against a temporary home, and compares the JSON
 * that the child prints.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { installBundle, writeProfile } from '../../../testing/profiles.ts'

function bootGeneration(home: string): unknown {
  const program = join(import.meta.dirname, 'fixtures/boot-generation.js')
  // Comes after the inherited variables, so that a home set in the environment of the test run is
  // not used.
  const env = { ...process.env, TOVU_HOME: home }
  return JSON.parse(execFileSync(process.execPath, [program], { env, encoding: 'utf8', timeout: 60_000 }))
}

test('an empty home boots with the shipped presets, and then with a plugin installed in its profile', () => {
  const home = temporaryFolder()
  const booted = { presets: ['standard', 'builder'], inactive: [] }
  expect(bootGeneration(home)).toEqual(booted)

  installBundle(writeProfile(home, 'desktop', ['notes']), 'notes', '[{insert: [{id: notes, name: notes}]}]', {
    'index.js': `import { Context } from '@tarnel-ai/korvel'
      export const apply = (ctx) => void ctx.provide('notes', { sharesTheFramework: ctx instanceof Context })`,
  })
  // `instanceof` holds only if the plugin's import gives the very class that the host uses; a
  // second copy of the framework would make it false.
  expect(bootGeneration(home)).toEqual({ ...booted, notes: { sharesTheFramework: true } })
})
