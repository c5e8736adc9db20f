/*
 * Exercises the stored preferences of a profile on real temporary folders, then the queue that
 * writes them. The first part covers the round trip, older files, refused updates, damaged content
 * and wrong file kinds or permissions. Most cases start from a valid file and spoil one thing, so
 * the expected message names the one rule that was broken. The queue cases check that writes build
 * on each other, survive a failure in between and finish before a flush returns.
 */
import { chmodSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { describe, expect, it } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { notificationSettingsFrom } from '../../contracts/notification-settings.ts'
import { DesktopProfilePreferenceQueue } from './preference-queue.ts'
import {
  clearDesktopProfilePreferences as clear,
  desktopProfilePreferencesFromSettings,
  desktopProfilePreferencesStatePath,
  readDesktopProfilePreferences as read,
  writeDesktopProfilePreferences as write,
} from './preferences.ts'

const PROFILE = '/home/profiles/work'
const desktop = { mode: 'compatibility', openBrowser: false, networkExposure: 'loopback' } as const
const notifications = notificationSettingsFrom(() => true)
const VALUE = desktopProfilePreferencesFromSettings(desktop, notifications, 'disabled')

/**
 * Writes a valid state first and hands back the means to spoil it. Overwriting the existing file
 * keeps its permissions, so a changed field is the only thing wrong with it.
 */
async function stored() {
  const data = temporaryFolder()
  const state = await write(data, PROFILE, VALUE)
  const path = desktopProfilePreferencesStatePath(data, PROFILE)
  const change = (fields: object) => writeFileSync(path, JSON.stringify({ ...state, ...fields }))
  return { data, state, path, change }
}

it('keeps a private file for each profile', async () => {
  const { data, state, path } = await stored()
  // The unnormalized spelling must lead to the same file as the plain one.
  expect(read(data, `${PROFILE}/../work/`)).toEqual(state)
  expect(read(data, '/home/profiles/other')).toBeUndefined()
  expect([path, dirname(path), dirname(dirname(path))].map(permissions)).toEqual([0o600, 0o700, 0o700])
  expect(Object.keys(JSON.parse(readFileSync(path, 'utf8'))).join()).toBe(
    'version,profileHash,mode,openBrowser,networkExposure,notifications,frEnabled,market,recordedAt',
  )
})

it('reads what earlier releases wrote', async () => {
  const { data, state, change } = await stored()
  // An undefined field is dropped by JSON.stringify, which gives a file without frEnabled. Reading
  // fills in false and turns the old market name into disabled, so the result equals the original
  // state.
  change({ frEnabled: undefined, market: 'community-market' })
  expect(read(data, PROFILE)).toEqual(state)
})

it.each([
  [{ port: 1 }, 'preferences must contain exactly the supported fields'],
  [{ mode: 'advanced', openBrowser: true }, 'openBrowser requires compatibility mode'],
  [{ networkExposure: 'lan' }, 'LAN exposure requires openBrowser'],
] as const)('refuses to write %j and touches nothing', async (fields, problem) => {
  const data = temporaryFolder()
  await expect(write(data, PROFILE, { ...VALUE, ...fields })).rejects.toThrow(`update: ${problem}`)
  // The update is validated before any folder is created.
  expect(readdirSync(data)).toEqual([])
})

// The first row shows that null is not the same as a missing frEnabled, and the date row that a
// day without a time is refused.
it.each([
  [{ frEnabled: null }, 'frEnabled must be a boolean'],
  [{ profileHash: '0'.repeat(64) }, 'state Profile identity does not match its path'],
  [{ extra: 1 }, 'state must contain exactly the version-one fields'],
  [{ recordedAt: '2026-08-28' }, 'recordedAt must be a canonical ISO timestamp'],
  [Buffer.from(''), 'state must contain valid JSON'],
  [Buffer.from([0xff]), 'state must contain valid UTF-8'],
])('neither reads nor replaces state damaged by %j, but clears it', async (damage, problem) => {
  const { data, path, change } = await stored()
  if (damage instanceof Buffer) writeFileSync(path, damage)
  else change(damage)
  expect(() => read(data, PROFILE)).toThrow(`state: ${problem}`)
  // A write checks the state already there, so damage is reported rather than silently
  // overwritten.
  await expect(write(data, PROFILE, VALUE)).rejects.toThrow(`state: ${problem}`)
  // Clearing does not depend on the content, which makes it the way out of damaged state.
  await clear(data, PROFILE)
  expect(read(data, PROFILE)).toBeUndefined()
})

// These faults concern the file itself, not its content, so here even clearing refuses. The first
// row is one byte over the limit.
it.each<[string, (path: string) => void]>([
  ['state exceeds 4096 bytes', (path) => writeFileSync(path, ' '.repeat(4097))],
  ['state permissions must be 600', (path) => chmodSync(path, 0o644)],
  [
    'state must be a regular file',
    (path) => {
      renameSync(path, `${path}.target`)
      symlinkSync(`${path}.target`, path)
    },
  ],
])('refuses every operation when the %s', async (problem, spoil) => {
  const { data, path } = await stored()
  spoil(path)
  expect(() => read(data, PROFILE)).toThrow(problem)
  await expect(write(data, PROFILE, VALUE)).rejects.toThrow(problem)
  await expect(clear(data, PROFILE)).rejects.toThrow(problem)
})

it('refuses to read from an open folder, which a write narrows again', async () => {
  const { data, path } = await stored()
  // Two levels above the file lies the root folder of the stored preferences.
  chmodSync(dirname(dirname(path)), 0o755)
  expect(() => read(data, PROFILE)).toThrow('state directory permissions must be 700')
  const state = await write(data, PROFILE, VALUE)
  expect(read(data, PROFILE)).toEqual(state)
})

describe('the queue', () => {
  it('writes only changes, each built on the last that succeeded, and lands them all before it stops', async () => {
    const { data, state } = await stored()
    const queue = new DesktopProfilePreferenceQueue(data, PROFILE, state)
    // Identity, not equality: with nothing changed the queue hands back the very object it holds
    // and writes no file.
    expect(await queue.captureSettings(() => ({ desktop, notifications }))).toBe(state)
    const quiet = { ...notifications, enabled: false }
    const unreadable = () => {
      throw new Error('no settings')
    }
    // All three are queued before the flush begins, so the flush has to wait for them.
    const writes = Promise.allSettled([
      queue.selectFr(true),
      queue.captureSettings(unreadable),
      queue.captureSettings(() => ({ desktop, notifications: quiet })),
    ])
    await queue.flush()
    // The notification change was computed after frEnabled was switched on and kept it, although
    // the update between them failed.
    expect(read(data, PROFILE)).toMatchObject({ frEnabled: true, notifications: quiet })
    expect((await writes).map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
    await expect(queue.selectFr(false)).rejects.toThrow('Profile preferences are stopping')
    expect(queue.current.frEnabled).toBe(true)
  })

  // Where the mode allows browser access, lan switches openBrowser on. Where it does not, the
  // exposure falls back to loopback.
  it.each([
    ['compatibility', { openBrowser: true, networkExposure: 'lan' }],
    ['advanced', { openBrowser: false, networkExposure: 'loopback' }],
  ] as const)('stores lan without openBrowser in %s mode as %j', async (mode, expected) => {
    const queue = new DesktopProfilePreferenceQueue(temporaryFolder(), PROFILE, VALUE)
    const lan = { mode, openBrowser: false, networkExposure: 'lan' } as const
    expect(await queue.captureSettings(() => ({ desktop: lan, notifications }))).toMatchObject(expected)
  })
})
