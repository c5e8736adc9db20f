/*
 * Runs the real set-up script in temporary checkouts and judges it by what it leaves on disk. Each
 * test builds a folder with a fake package or a fake npm in it, starts the script there, then
 * checks the exit status and the files left behind.
 */
import { execFileSync } from 'node:child_process'
import { copyFileSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../desktop/testing/files.ts'
import { runScript } from '../desktop/testing/run-script.ts'
import { requireWindows, WINDOWS_NODE, windowsPath } from '../desktop/testing/wine.ts'
import { WORKSPACE_ROOT } from './workspace.ts'

const SET_UP = ['tools/set-up.js', 'desktop/scripts/packaging/credential-names.js']

/**
 * Files given by a test are spread last, so they replace a copied script at the same path.
 */
function checkout(files: Record<string, string>): string {
  const setUp = SET_UP.map((path) => [path, readFileSync(join(WORKSPACE_ROOT, path))])
  return temporaryFolder({ ...Object.fromEntries(setUp), 'patches/.keep': '', ...files })
}

test('runs the install script of Node alone, and hands it no signing credential', async () => {
  // npm runs an install script in its package's folder, so a file named ran there proves that it
  // ran and records the environment it got.
  const recording = (name: string) =>
    JSON.stringify({ name, version: '1.0.0', scripts: { install: 'env > ran' } })
  const root = checkout({
    'package.json': JSON.stringify({ dependencies: { node: 'file:node', addon: 'file:addon' } }),
    'node/package.json': recording('node'),
    'addon/package.json': recording('addon'),
    // As an npm that knows no list of allowed scripts.
    '.npmrc': 'dangerously-allow-all-scripts=true\noffline=true\n',
  })
  // Writes the lock file alone; without --ignore-scripts, this preparation could create ran
  // itself.
  execFileSync('npm', ['install', '--package-lock-only', '--ignore-scripts'], { cwd: root })

  // The lower-case name checks that case does not matter, and ORDINARY that the environment is
  // filtered, not emptied.
  const env = { MAC_CERT_P12_BASE64: 'hunter2', win_csc_link: 'hunter2', ORDINARY: 'kept' }
  expect(await runScript(join(root, 'tools/set-up.js'), [], { env })).toMatchObject({ status: 0 })
  expect(existsSync(join(root, 'addon/ran'))).toBe(false)
  const seen = readFileSync(join(root, 'node/ran'), 'utf8')
  expect([seen.includes('ORDINARY=kept'), seen.includes('hunter2')]).toEqual([true, false])
})

test('on Windows, reinstalls while it runs on the installed Node', async (context) => {
  const windows = await requireWindows(context)
  const root = checkout({
    'package.json': '{ "type": "module" }',
    'package-lock.json': '{}',
    'node_modules/.bin/node.cmd': '@"%~dp0\\..\\node\\bin\\node.exe" %*\r\n',
    'node_modules/node/bin/node.exe': '',
    // Like `npm ci`, it begins by emptying the folder.
    'machine/npm.cmd': `@"${windows.nodePath}" "%~dp0\\npm.cjs"\r\n`,
    'machine/npm.cjs': `const fs = require('fs')
      fs.rmSync('node_modules', { recursive: true })
      fs.mkdirSync('node_modules')`,
  })
  // Overwrites the empty placeholder, whose entry above served to create the folder.
  copyFileSync(WINDOWS_NODE, join(root, 'node_modules/node/bin/node.exe'))

  // The .bin folder comes first, so node starts the installed copy, which npm.cjs then deletes
  // while the script runs on it; npm is found in machine.
  const WINEPATH = ['node_modules/.bin', 'machine'].map((folder) => windowsPath(join(root, folder))).join(';')
  const result = await windows.run('cmd', ['/c', 'node tools\\set-up.js'], { cwd: root, env: { WINEPATH } })
  expect(result).toMatchObject({ status: 0 })
  expect(existsSync(join(root, 'node_modules/.installed-from'))).toBe(true)
})
