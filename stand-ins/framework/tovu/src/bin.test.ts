/*
 * Runs the built command line as a child process and checks its output and exit status.
 * `lib/bin.js` must therefore be built first. The table test uses a fresh folder per row, while
 * the bundle test makes several calls in one folder and reads the profile's manifest between them.
 */
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'
import { WORKSPACE_ROOT } from '../../../../tools/workspace.ts'

const BIN = fileURLToPath(new URL('../lib/bin.js', import.meta.url))

/**
 * Splits at single spaces, so no argument can contain one. The home lies inside `cwd`, which keeps
 * profiles apart between folders, and the workspace's programs come first on the path.
 */
function tovu(cwd: string, commandLine: string) {
  const PATH = [join(WORKSPACE_ROOT, 'node_modules/.bin'), process.env.PATH].join(delimiter)
  const env = { ...process.env, PATH, TOVU_HOME: join(cwd, 'home'), CI: 'true' }
  return spawnSync(process.execPath, [BIN, ...commandLine.split(' ')], { cwd, env, encoding: 'utf8' })
}

test.each([
  ['--version', 0, /^0\.1\.5\n$/],
  ['plugin --profile desktop --help', 0, /Usage/],
  ['--profile headless --help', 0, /tovu --profile headless/],
  ['--profile=headless --dump-config', 0, /^# == [\s\S]*name: [\s\S]*disabled: !!js "process/],
  ['--profile headless hello', 1, /no default model is selected/],
  ['--profile desktop --dump-config', 1, /only be used through the desktop application/],
  ['--profile ../x', 1, /invalid profile name/],
])('answers %s', (commandLine, status, output) => {
  const result = tovu(temporaryFolder(), commandLine)
  // Both streams are joined, since usage and dumps go to stdout but errors to stderr.
  expect(result.stdout + result.stderr).toMatch(output)
  expect(result.status).toBe(status)
})

test('lists a bundle when pnpm adds it, and drops it when pnpm removes it', () => {
  const cwd = temporaryFolder({
    'extra/package.json':
      '{ "name": "extra", "version": "1.0.0", "tovu": { "bundle": { "patch": "p.yml" } } }',
    'extra/p.yml': '[]',
    'library/package.json': '{ "name": "library", "version": "1.0.0" }',
  })
  const plugin = (args: string) => tovu(cwd, `plugin --profile headless ${args}`).status
  const bundles = () =>
    JSON.parse(readFileSync(join(cwd, 'home/profiles/headless/package.json'), 'utf8')).tovu.profile.bundles

  expect(plugin('add --offline ./extra file:./library')).toBe(0)
  // `library` declares no bundle patch, so it is installed without being listed. The base bundle
  // was put there when the profile was created from its template.
  expect(bundles()).toEqual(['@tarnel-ai/tovu-base', 'extra'])
  // pnpm's failing status becomes the exit status, and the bundle list is not rewritten.
  expect(plugin('remove absent')).toBe(1)
  expect(plugin('remove extra')).toBe(0)
  expect(bundles()).toEqual(['@tarnel-ai/tovu-base'])
})
