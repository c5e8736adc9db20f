/*
 * Pins that the market state reads as disabled for old, broken and absent files, and is written as
 * disabled even when an earlier provider is selected. Each case works in its own temporary
 * user-data folder, and the last one covers the paths and folders that are refused.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import {
  readDesktopMarketState,
  readDesktopMarketStateForUserData,
  selectDesktopMarketProvider,
} from './market.ts'

const FILE = 'desktop-market/state.json'
const DISABLED = { requested: 'disabled', effective: 'disabled' }

it('stores a legacy provider as disabled', async () => {
  const data = temporaryFolder()
  expect(await selectDesktopMarketProvider(data, 'tovu-market')).toEqual({
    ...DISABLED,
    legacyDefaulted: false,
  })
  expect(readFileSync(join(data, FILE), 'utf8')).toBe(
    '{"version":1,"requested":"disabled","legacyDefaulted":false}\n',
  )
  expect(permissions(join(data, FILE))).toBe(0o600)
})

// The second column is the expected legacyDefaulted: false only where a valid version-one file was
// read.
it.each([
  ['{"version":1,"requested":"community-market","legacyDefaulted":false}', false],
  ['{"version":2,"requested":"disabled","legacyDefaulted":false}', true],
  ['not json', true],
  [undefined, true],
])('reads %s as disabled', (text, legacyDefaulted) => {
  const data = temporaryFolder(text ? { [FILE]: text } : {})
  expect(readDesktopMarketStateForUserData(data)).toEqual({ ...DISABLED, legacyDefaulted })
})

it('refuses a foreign path and a linked folder', async () => {
  const data = temporaryFolder()
  expect(() => readDesktopMarketState(join(data, 'state.json'))).toThrow(TypeError)
  // The link takes the place of the state folder, so the selection rejects instead of writing
  // through it.
  symlinkSync(temporaryFolder(), join(data, 'desktop-market'))
  await expect(selectDesktopMarketProvider(data, 'disabled')).rejects.toThrow('must be a real directory')
})
