/*
 * Replaces one state file at a time with nonsense, nothing, a folder or a link, and checks how the
 * next start ends. `STATE_FILES` is the table of expected endings, `allCases` spreads it into
 * single cases, `spoil` does the damage and `endingOf` reads the result from the windows and the
 * output. Each case needs a complete start beforehand, because that creates the files to be
 * damaged.
 */
import { globSync, mkdirSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Shell } from 'stand-in-shell/client'
import { expect, test } from 'vitest'
import { writeDesktopLoginMemory } from '../../desktop/src/account/login-memory.ts'
import { temporaryFolder } from '../../desktop/testing/files.ts'
import { Machine, WEB_CLIENT } from '../machine.ts'
import { dice, FULL } from './drill.ts'

const DAMAGES = ['garbage', 'empty', 'folder', 'link'] as const
type Damage = (typeof DAMAGES)[number]

/** `fatal` is a failure before the start has its own failure route: one line, and status 1 or the bare Assistant. */
type Ending = 'healthy' | 'sign-in' | 'warning' | 'assistant' | 'fatal'

/** How a start ends when the file holds nonsense, when a folder has its name, and when a link has. */
const STATE_FILES: Record<string, [content: Ending, folder: Ending, link: Ending]> = {
  'identity/installation-id': ['healthy', 'fatal', 'fatal'],
  'crash-evidence/active-run.json': ['healthy', 'healthy', 'healthy'],
  'lifecycle-events/startup.jsonl': ['healthy', 'healthy', 'healthy'],
  'runtime-commands/**/bin/pnpm': ['healthy', 'healthy', 'healthy'],
  'user-login/state.json': ['sign-in', 'sign-in', 'sign-in'],
  'data-directory/state.json': ['healthy', 'assistant', 'healthy'],
  'data-directory/operation.lock': ['healthy', 'healthy', 'healthy'],
  'profile-selection/state.json': ['healthy', 'assistant', 'healthy'],
  'profile-selection/owner': ['healthy', 'healthy', 'healthy'],
  'plugin-management/state.json': ['assistant', 'assistant', 'assistant'],
  'profile-preferences/*/state.json': ['assistant', 'assistant', 'assistant'],
  'profile-setup/*/state.json': ['assistant', 'assistant', 'assistant'],
  'health-snapshots/*/slot-1/manifest.json': ['warning', 'warning', 'warning'],
  'desktop-market/state.json': ['healthy', 'healthy', 'healthy'],
  'updates/state.json': ['healthy', 'healthy', 'healthy'],
  'lan-https/ca.json': ['healthy', 'healthy', 'healthy'],
  'main-window-state.json': ['healthy', 'healthy', 'healthy'],
  '../../dravel/alice/sessions.preset-migration': ['healthy', 'healthy', 'healthy'],
}

const roll = dice('state files')
/**
 * Garbage and an empty file share the first ending. `identity/installation-id` thus gives healthy,
 * healthy, fatal and fatal, in the order of `DAMAGES`.
 */
const allCases = Object.entries(STATE_FILES).flatMap(([file, [content, folder, link]]) => {
  const endings = { garbage: content, empty: content, folder, link }
  return DAMAGES.map((damage) => ({ file, damage, ending: endings[damage] }))
})

/**
 * The old file has to go first: `mkdirSync` and `symlinkSync` fail on a name that is taken, and
 * `writeFileSync` would keep the old mode. The garbage is cut-off JSON with a zero byte and a byte
 * that is not valid UTF-8.
 */
function spoil(path: string, damage: Damage, linkTarget: string): void {
  rmSync(path, { force: true })
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  if (damage === 'folder') mkdirSync(path)
  else if (damage === 'link') symlinkSync(linkTarget, path)
  else
    writeFileSync(path, damage === 'empty' ? '' : Buffer.from('{"version":\0\xff', 'latin1'), { mode: 0o600 })
}

async function endingOf(shell: Shell): Promise<Ending> {
  const pages = {
    'user-login.html': 'sign-in',
    'desktop-dialog.html': 'warning',
    'recovery.html': 'assistant',
  } as const
  const shown = shell.until(({ windows }): Ending | undefined => {
    // Checked before the other pages, so a visible and loaded main window counts as healthy even
    // with another window open.
    if (windows.some(({ url, visible, loading }) => WEB_CLIENT.test(url) && visible && !loading))
      return 'healthy'
    return Object.entries(pages).find(([page]) => windows.some(({ url }) => url.includes(page)))?.[1]
  })
  // A start that dies may never show a window. The rejection is held back until the output has
  // been searched; without a fatal line, returning `shown` raises it again.
  await shown.catch(() => {})
  return shell.output().includes('fatal launcher failure') ? 'fatal' : shown
}

// A short run keeps each of the 72 cases with a chance of 8 percent, so about six.
test.for(allCases.filter(() => FULL || roll.fraction() < 0.08))(
  '$damage in place of $file ends as $ending',
  async ({ file, damage, ending }, context) => {
    // The identity is remembered, so this ERP is never asked.
    const machine = new Machine(context, { erpRoot: 'http://127.0.0.1:9' })
    await writeDesktopLoginMemory(machine.userData, { userKey: 'alice' })
    await (await machine.start()).stop()
    const target = join(temporaryFolder({ precious: 'not the launcher’s' }), 'precious')
    // The change time also moves when only the mode is altered, so this notices a chmod through
    // the link as well as a write.
    const untouched = () => [readFileSync(target, 'utf8'), statSync(target).ctimeMs]
    const before = untouched()
    const path = join(machine.userData, file)
    // A pattern stands for a folder name that is known only after the first start; its first match
    // is damaged.
    spoil(file.includes('*') ? String(globSync(path)[0]) : path, damage, target)

    const shell = await machine.launch()
    expect(await endingOf(shell), shell.output()).toBe(ending)
    // For the lifecycle events, the ending found by `endingOf` has to do.
    if (ending === 'healthy' && !file.startsWith('lifecycle-events')) await machine.healthy(shell)
    await shell.stop()
    expect(untouched()).toEqual(before)
  },
)
