/*
 * Exercises `installPathDirectory` on plain objects in place of the process environment: install,
 * let something change, dispose, compare. The platform is an argument, so the Windows rules are
 * tested on any system.
 */
import { expect, test } from 'vitest'
import { installPathDirectory } from './search-path.ts'

test('compares Windows entries however they are written, and restores them as they were', () => {
  // The two quoted entries are the obsolete folder and the new one in other spellings, so both go.
  // The empty entry and the one with forward slashes stay exactly as written.
  const before = { Path: '"C:\\State\\bin\\";"c:/state/new/./BIN\\";;C:/Windows/System32/', PATH: 'second' }
  const environment = { ...before }
  const dispose = installPathDirectory(environment, 'C:\\State\\new\\bin', 'win32', ['C:\\State\\bin'])
  expect(environment).toEqual({ Path: 'C:\\State\\new\\bin;;C:/Windows/System32/' })
  dispose()
  expect(environment).toEqual(before)
})

test('takes only its own folder off a PATH that another owner has changed, and only once', () => {
  const environment = { PATH: '/old:/bin', Path: '/unrelated' }
  const dispose = installPathDirectory(environment, '/ours', 'linux', ['/old'])
  // At this point PATH reads "/theirs:/ours:/bin". Disposing takes out "/ours" but does not bring
  // back "/old".
  environment.PATH = `/theirs:${environment.PATH}`
  dispose()
  expect(environment).toEqual({ PATH: '/theirs:/bin', Path: '/unrelated' })

  environment.PATH = '/ours'
  dispose()
  expect(environment.PATH).toBe('/ours')
})

test('leaves a folder that was first already to whoever put it there', () => {
  const environment = { PATH: '/ours:/bin' }
  installPathDirectory(environment, '/ours', 'darwin')()
  expect(environment.PATH).toBe('/ours:/bin')
})

test.for([
  ['win32', 'C:\\a;b\\bin'],
  ['darwin', '/a:b/bin'],
] as const)('refuses a folder that would split PATH on %s', ([platform, folder]) => {
  const environment = { PATH: 'before' }
  expect(() => installPathDirectory(environment, folder, platform)).toThrow('must not contain')
  expect(environment).toEqual({ PATH: 'before' })
})
