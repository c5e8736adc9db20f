/*
 * Trades a user name and password for a token and holds the current user's token for the Host. The
 * token lives in two places: in memory for synchronous reads, and in the credentials for later
 * starts. `apply` loads the stored one before it offers the remote methods, so `market.token` can
 * answer from the first call.
 */
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-client-connection'
import { credentialRef } from '@tarnel-ai/tovu-credentials'
import v from '@tarnel-ai/vettle'
import { holdUserToken, officialUserToken } from './host/user-token.ts'
import type {} from './wire.ts'

const USER_TOKEN = credentialRef('OFFICIAL_USER_TOKEN')
const SIGN_IN_TIMEOUT_MS = 15_000

/**
 * Every field is optional because a refusal may lack a token, and a body that is not JSON is read
 * as `{}`.
 */
const SignInAnswer = v.object({
  valid: v.boolean().optional(),
  token: v.string().optional(),
  message: v.unknown().optional(),
})

async function signIn(account: { username: string; password: string }): Promise<string> {
  // A value of nothing but spaces or slashes ends up empty and counts as not configured.
  const root = process.env.DESKTOP_OFFICIAL_API_BASE_URL?.trim().replace(/\/+$/, '')
  if (!root) throw new Error('no sign-in service is configured')
  const response = await fetch(`${root}/auth/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(account),
    signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS),
  })
  const { valid, token, message } = SignInAnswer(await response.json().catch(() => ({})))
  // A success status alone is not enough: a 200 with `valid: false` throws as well. The error is
  // the service's message if it sent one, else it names the status.
  if (response.ok && valid && token) return token
  throw new Error(String(message ?? `the sign-in was refused (HTTP ${response.status})`))
}

export const name = 'platform-agent-market'
export const inject = ['connection', 'credentials']

export async function apply(ctx: Context): Promise<void> {
  const { connection, credentials } = ctx
  // A damaged credentials file costs a new sign-in, not the whole Host.
  holdUserToken(await credentials.get(USER_TOKEN).catch((cause) => void ctx.logger.warn(cause)))
  // The held token is module state and outlives the context, so a later Host in the same process
  // would otherwise start with it.
  ctx.effect(() => () => holdUserToken(undefined))

  ctx.effect(() =>
    connection.handle('market.signIn', v.object({ username: v.string(), password: v.string() }), signIn),
  )
  ctx.effect(() => connection.handle('market.token', v.object({}), officialUserToken))
  ctx.effect(() =>
    connection.handle('market.keepToken', v.object({ token: v.string().optional() }), ({ token }) => {
      // Memory changes at once and the store after it. Without a token both are cleared.
      holdUserToken(token)
      return token ? credentials.set(USER_TOKEN, token) : credentials.unset(USER_TOKEN)
    }),
  )
}
