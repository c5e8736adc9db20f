/*
 * Settles which user a start runs as and in which window. The gate takes the first identity on
 * offer: the session handed over by a user switch, then the login memory, and only then a login
 * surface shown in the window. A new session passes through `remember`, which writes who the user
 * is to disk and puts the token into the process environment. The helpers are exported because the
 * user switch signs in the next user with them too.
 */
import type { BrowserWindow } from 'electron'
import { desktopErpLogin } from '../../../account/erp-login.ts'
import {
  type DesktopLoginMemory,
  readDesktopLoginMemory,
  writeDesktopLoginMemory,
} from '../../../account/login-memory.ts'
import { createResidentLoginWindow, runMainLoginSurface } from '../../../account/login-window.ts'
import { orLogFailure } from '../../../base/error-log.ts'
import { desktopError } from '../../../contracts/errors.ts'
import type { SwitchUserSession } from '../../../contracts/runtime.ts'
import type { Start } from '../begin.ts'

/** Empty for a start without a sign-in: Safe Mode, recovery mode, or an explicit `TOVU_HOME`. */
export interface Account {
  readonly identity?: DesktopLoginMemory
  /** Belongs to the process, and carries every later user's pages too. */
  readonly window?: BrowserWindow
}

export async function passSignInGate(start: Start): Promise<Account | 'closed'> {
  if (start.safeMode || start.recoveryRequested || process.env.TOVU_HOME) return {}

  const remembered = rememberedIdentity(start)
  // A switch brings its window along, so the next user appears in the same one. It is adopted
  // before either identity is used, because all three ways on from here need it.
  const window = start.reentry?.residentWindow ?? createResidentLoginWindow()
  start.runtime.adoptResidentMainWindow(window)
  // The handed-over session must win over `remembered`, which can still name the user who is
  // leaving.
  if (start.reentry?.session) return { window, identity: await remember(start, start.reentry.session) }
  if (remembered) return { window, identity: remembered }

  const apiRoot = erpApiRoot()
  start.progress.enter('user-login')
  const session = await signIn(window, apiRoot)
  return session ? { window, identity: await remember(start, session) } : 'closed'
}

export function rememberedIdentity({ logger, userDataDir }: Start): DesktopLoginMemory | undefined {
  return orLogFailure(logger, 'login memory unreadable, falling back to the default home', () =>
    readDesktopLoginMemory(userDataDir),
  )
}

export function erpApiRoot(): string {
  // A value of nothing but spaces is trimmed to nothing and counts as missing.
  const root = process.env.DESKTOP_OFFICIAL_API_BASE_URL?.trim()
  if (root) return root
  throw desktopError(
    'DESKTOP_OFFICIAL_API_BASE_URL is required for first-login; provide .env.dev/.env.e2e/.env.prod',
  )
}

/** Nothing when the user closes the window instead. */
export async function signIn(window: BrowserWindow, apiRoot: string): Promise<SwitchUserSession | undefined> {
  const session = await runMainLoginSurface(window, {
    locale: 'zh',
    login: (credentials) => desktopErpLogin(apiRoot, credentials),
  })
  return (
    session && {
      userKey: session.userKey,
      displayName: session.displayName ?? undefined,
      token: session.token,
    }
  )
}

async function remember(
  start: Start,
  { userKey, displayName, token }: SwitchUserSession,
): Promise<DesktopLoginMemory> {
  // Only key and name go to disk. The token is set after the write, so a failed write leaves the
  // environment as it was.
  const identity = await writeDesktopLoginMemory(start.userDataDir, { userKey, displayName })
  // The token is never stored here; the Host inherits it.
  if (token) process.env.TOVU_DESKTOP_LOGIN_TOKEN = token
  return identity
}
