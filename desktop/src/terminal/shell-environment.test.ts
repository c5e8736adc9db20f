/*
 * Tests the login shell lookup in three steps: with real shells and start-up files in a temporary
 * home, then through each reason for falling back, then on the selection of variables alone.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { requireProgram } from '../../testing/programs.ts'
import { resolveDesktopShellEnvironment, selectDesktopShellEnvironment } from './shell-environment.ts'

/**
 * A launch that passes the checks before the capture, so each case below changes only what it is
 * about.
 */
const PACKAGED = { environment: {}, home: '/', isPackaged: true, platform: 'darwin', shell: '/bin/zsh' }

// Each file prints noise, and shows through JAVA_HOME whether the launcher's secrets reached it.
const TOOLS =
  'echo hello; export JAVA_HOME="/jdk 爪哇$ERP_API_KEY$TOVU_DESKTOP_LOGIN_TOKEN" HTTP_PROXY=proxy\n'

test.for([
  ['bash', { '.bash_profile': 'PATH="/my/tools:$PATH"; . ~/.bashrc\n', '.bashrc': TOOLS }],
  ['zsh', { '.zprofile': 'PATH="/my/tools:$PATH"\n', '.zshrc': TOOLS }],
  [
    'fish',
    {
      '.config/fish/config.fish': `status is-login; and set -x PATH /my/tools $PATH\nstatus is-interactive; and ${TOOLS}`,
      // Or fish would start to generate these in the background.
      '.local/share/fish/generated_completions/none': '',
      '.cache/fish/generated_completions/none': '',
    },
  ],
] as const)('recovers the tools that the start-up files of %s export', async ([name, files], context) => {
  const shell = requireProgram(name, context)
  onTestFinished(() => void vi.unstubAllEnvs())
  // `TOOLS` appends both secrets to JAVA_HOME. The exact value expected below therefore holds only
  // if neither reached the shell.
  for (const secret of ['ERP_API_KEY', 'TOVU_DESKTOP_LOGIN_TOKEN']) vi.stubEnv(secret, 'secret')
  // These would send zsh or fish to folders outside the temporary home, and the files written
  // there would go unread.
  for (const folder of ['ZDOTDIR', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME', 'XDG_CACHE_HOME'])
    vi.stubEnv(folder, undefined)

  const home = temporaryFolder(files)
  const result = await resolveDesktopShellEnvironment({ ...PACKAGED, shell, home, timeoutMs: 60_000 })
  expect(result).toMatchObject({
    source: 'login-shell',
    updates: { PATH: expect.stringMatching(/^\/my\/tools:/), JAVA_HOME: '/jdk 爪哇' },
  })
  // The same line of the start-up file exports it, but it is not on the allow-list.
  expect(result.updates).not.toHaveProperty('HTTP_PROXY')
})

// The first row also names Windows, which shows that the packaging check comes first. An empty
// shell is not replaced by the account's own, as `??` passes over only null and undefined. In the
// last row LANG is dropped along with the empty PATH.
test.for([
  ['not-packaged', { isPackaged: false, platform: 'win32' }],
  ['windows', { platform: 'win32' }],
  ['unsupported-platform', { platform: 'aix' }],
  ['missing-shell', { shell: '' }],
  ['unsupported-shell', { shell: 'zsh' }],
  ['unsupported-shell', { shell: '/bin/nu' }],
  ['capture-failed', { shell: '/no/such/bash' }],
  ['missing-path', { capture: async () => ({ PATH: '', LANG: 'C' }) }],
] as const)('keeps the inherited environment: %s', async ([fallbackReason, change]) => {
  expect(await resolveDesktopShellEnvironment({ ...PACKAGED, ...change })).toEqual({
    updates: {},
    source: 'process',
    fallbackReason,
  })
})

test("lets the shell's PATH win, fills in tool settings and takes nothing else", () => {
  const taken = { PATH: '/shell', LANG: 'zh_CN.UTF-8', LC_CTYPE: 'C', NVM_DIR: '' }
  // JAVA_HOME and TZ are already inherited, and TZ counts as set although it is empty. LC_API_KEY
  // has an allowed prefix but a sensitive name. "Path" and "lang" fail because names are matched
  // by case.
  const dropped = ['JAVA_HOME', 'TZ', 'LC_API_KEY', 'GH_TOKEN', 'tovu_home', 'BASH_ENV', 'Path', 'lang']
  const captured = { ...taken, ...Object.fromEntries(dropped.map((name) => [name, 'x'])) }
  expect(selectDesktopShellEnvironment(captured, { PATH: '/bin', JAVA_HOME: '/jdk', TZ: '' })).toEqual(taken)
})
