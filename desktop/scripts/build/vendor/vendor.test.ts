/*
 * Runs the smoke script of the built bundle in a child process, checks the merge script on an
 * emulated page, and checks the token lifter on plain strings. For the merge script, a helper
 * returns the page's loader and a function that evaluates the script. Each test therefore decides
 * what happens before the merge and which modules are created after it.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { emulatedPage } from './emulated-page.ts'
import { MERGE_SCRIPT } from './merge-script.ts'
import { liftRootTokens } from './root-tokens.ts'

/**
 * Must be called while a test runs, because the window's closing is registered with that test.
 */
function page(core: string, status?: number) {
  const window = emulatedPage(core, status)
  onTestFinished(() => window.close())
  return { loader: window.__ModuleLoader__, merge: () => window.eval(MERGE_SCRIPT) }
}

test('the built bundle passes its smoke check', async () => {
  const { stdout } = await promisify(execFile)(process.execPath, [join(import.meta.dirname, 'smoke.ts')])
  console.log(stdout)
  expect(stdout).toContain('4) popup rendered: true | items: 个人资料/退出登录')
  expect(stdout).toMatch(/SMOKE-PASS\n$/)
})

test("the kit replaces a module of its name, and is built on the page's React", () => {
  // The core ends inside a line comment, so anything joined to it on the same line would be
  // swallowed.
  const { loader, merge } = page(`exports.antd = { react: require('react') } // no line feed at the end`)
  merge()
  const react = {}
  const modules = loader.create({ staticModules: { react, antd: 'stale' } })
  expect(modules.require('antd').react).toBe(react)
})

test.each([
  ['', 404, 'shell-vendor: vendor-core.js failed to load (404)'],
  [
    `require('toString')`,
    200,
    'shell-vendor: unexpected require "toString" (only platform seeds are available)',
  ],
])('a core that cannot load fails the creation: %j, %i', (core, status, message) => {
  const { loader, merge } = page(core, status)
  merge()
  expect(() => loader.create()).toThrow(message)
})

test('the merge script leaves a loader alone that is past its queue phase', () => {
  const { loader, merge } = page('')
  // The mode changes on the loader itself, and `create` is kept so that the last check can compare
  // identities.
  const { create } = Object.assign(loader, { mode: 'live' })
  expect(merge).toThrow('queue facade missing (executed out of order?)')
  expect(loader.create).toBe(create)
})

test('lifts each token once, at its first place and with its last value', () => {
  // `--ant-x` is first seen as 1 and last as 5, so it leads the list with 5. `--other` lacks the
  // prefix, and `--ant-z` sits under a compound selector.
  const styles = `.css-var-a{--ant-x: 1;--ant-y:2 ;--other:3}.css-var-a.ant-button{--ant-z:4}.b .css-var-_R_0_{--ant-x:5}`
  expect(liftRootTokens(styles, 'kit.css')).toEqual(['--ant-x:5', '--ant-y:2'])
  expect(() => liftRootTokens('.a{--ant-x:1}', 'kit.css')).toThrow('no css-var token blocks found in kit.css')
})
