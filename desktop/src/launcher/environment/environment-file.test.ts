/*
 * Checks how the environment name is chosen, how a file's text is parsed and how the result is
 * merged into the target. Each case passes its own variables object, so the real `process.env` is
 * left alone.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { loadDesktopEnvironment, parseEnvFile, resolveDesktopEnvironmentName } from './environment-file.ts'

test('chooses the requested flavour, else by packaging', () => {
  expect(resolveDesktopEnvironmentName(false, { TOVU_DESKTOP_ENV: ' PROD ' })).toBe('prod')
  // `junk` matches no known name, so packaging decides as if nothing had been requested.
  expect(resolveDesktopEnvironmentName(true, { TOVU_DESKTOP_ENV: 'junk' })).toBe('prod')
  expect(resolveDesktopEnvironmentName(false, {})).toBe('dev')
})

test('interprets nothing but one pair of quotes', () => {
  const text = ['A=1', '# B=2', '=3', 'NO_EQUALS', 'C = "x y"', `D="x'`, 'E="', 'F=1 # kept', 'A='].join(
    '\r\n',
  )
  // B, the empty key and the line without an equals sign give no entry. D keeps its marks because
  // they differ, and E because one mark cannot both open and close.
  expect(Object.fromEntries(parseEnvFile(text))).toEqual({ A: '', C: 'x y', D: `"x'`, E: '"', F: '1 # kept' })
})

test('fills only unset and empty variables, from the first file that exists', () => {
  const resourcesRoot = temporaryFolder({ '.env.prod': 'SET=file\nEMPTY=file\nUNSET=file' })
  const roots = { resourcesRoot, workspaceRoot: temporaryFolder({ '.env.prod': 'OTHER=file' }) }
  const target = { SET: 'user', EMPTY: '' }

  // The resources file exists, so the workspace file is not read and OTHER does not appear.
  expect(loadDesktopEnvironment('prod', roots, target).applied).toEqual(['EMPTY', 'UNSET'])
  expect(target).toEqual({ SET: 'user', EMPTY: 'file', UNSET: 'file' })
  expect(loadDesktopEnvironment('dev', roots, target)).toEqual({
    loaded: false,
    path: join(roots.workspaceRoot, '.env.dev'),
    applied: [],
  })
})
