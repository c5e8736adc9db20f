import type { ClientConnection } from '@tarnel-ai/tovu-client-connection/client'
import { createStore } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type {} from '../wire.ts'

export interface User {
  id: string
  userName: string
  displayName?: string
}

export interface AccountState {
  state: 'loading' | 'anonymous' | 'authenticated'
  user: User | null
}

const ANONYMOUS: AccountState = { state: 'anonymous', user: null }

/** Whom a JSON Web Token names. Only the ERP can tell whether it is genuine, and does so on each use. */
function userOf(token: string): User | null {
  try {
    const payload = atob((token.split('.')[1] ?? '').replaceAll('-', '+').replaceAll('_', '/'))
    const bytes = Uint8Array.from(payload, (character) => character.charCodeAt(0))
    const {
      id,
      sub,
      userName = sub,
      displayName,
    }: Record<string, unknown> = JSON.parse(new TextDecoder().decode(bytes))
    if (typeof userName !== 'string') return null
    return {
      id: String(id ?? userName),
      userName,
      displayName: typeof displayName === 'string' ? displayName : undefined,
    }
  } catch {
    return null
  }
}

/** Tells the desktop who is signed in. Resolves to whether this Host goes on running for that user. */
async function report({ userName, displayName }: User, signedIn: boolean, token?: string): Promise<boolean> {
  const response = await fetch('/api/desktop/user-session', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ userKey: userName, userName, displayName, signedIn, token }),
  })
  if (!response.ok) throw new Error(`the user session was refused with HTTP ${response.status}`)
  const answer: { relaunchRequired?: unknown } = await response.json()
  return answer.relaunchRequired === false
}

export function createAccount(connection: ClientConnection) {
  const account = createStore<AccountState>({ state: 'loading', user: null })

  async function enter(token: string, user: User): Promise<void> {
    account.set({ state: 'authenticated', user })
    // Before a switch of accounts this is still someone else's home, which must get neither token nor providers.
    if (!(await report(user, true, token))) return
    await connection.call('market.keepToken', { token }).catch(console.warn)
    await fetch('/api/desktop/provider-sync', {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
    })
  }

  return {
    getSnapshot: account.getSnapshot,
    subscribe: account.subscribe,

    /** Starts with the launcher's fresh token, else with the one kept from an earlier start. */
    async restore(launcherToken: string | null): Promise<void> {
      const token = launcherToken ?? (await connection.call('market.token', {}).catch(console.warn))
      const user = token && userOf(token)
      if (user) await enter(token, user).catch(console.warn)
      else account.set(ANONYMOUS)
    },

    async signIn(username: string, password: string): Promise<void> {
      const token = await connection.call('market.signIn', { username, password })
      const user = userOf(token)
      if (!user) throw new Error('the token names no user')
      await enter(token, user).catch(console.warn)
    },

    async signOut(): Promise<void> {
      const { user } = account.getSnapshot()
      if (!user) return
      account.set(ANONYMOUS)
      // The report ends this Host, so the token has to go first.
      await connection.call('market.keepToken', {}).catch(console.warn)
      await report(user, false).catch(console.warn)
    },
  }
}

export type Account = ReturnType<typeof createAccount>
