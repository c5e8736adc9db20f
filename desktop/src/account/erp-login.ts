import { isRecord } from '../contracts/records.ts'
import type { DesktopLoginCredentials } from '../contracts/user-login.ts'
import { callErp, type ErpRequest, withoutTrailingSlashes } from './erp-request.ts'
import { validDesktopUserKey } from './login-memory.ts'

export const LOGIN_TIMEOUT_MS = 15_000

const USER_KEY = /^[A-Za-z0-9][A-Za-z0-9._-]*$/
const WRONG_CREDENTIALS = '账号或密码不正确'

export interface DesktopLoginSession {
  readonly token: string
  /** Names the user's Kelmar home. */
  readonly userKey: string
  readonly userName: string
  readonly displayName: string | null
}

export type DesktopLoginFailure = 'invalid-credentials' | 'network' | 'server'

/** Its message is a sentence for the user. */
export class DesktopLoginError extends Error {
  override readonly name = 'DesktopLoginError'
  readonly code: DesktopLoginFailure

  constructor(code: DesktopLoginFailure, message: string) {
    super(message)
    this.code = code
  }
}

export async function desktopErpLogin(
  apiBaseUrl: string,
  credentials: DesktopLoginCredentials,
  request?: ErpRequest,
): Promise<DesktopLoginSession> {
  const username = credentials.username.trim() || 'admin'
  const { ok, status, body } = await callErp(
    `${normalizeApiBaseUrl(apiBaseUrl)}/auth/login`,
    {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ username, password: credentials.password }),
      timeoutMs: LOGIN_TIMEOUT_MS,
      request,
    },
    async (response) => ({
      ok: response.ok,
      status: response.status,
      body: await response.json().catch(() => undefined),
    }),
  ).catch(() => {
    throw new DesktopLoginError('network', '无法连接登录服务，请检查网络后重试')
  })
  if (!ok) throw refusal(status, extractErrorMessage(body))
  if (body === undefined) throw new DesktopLoginError('server', '登录服务返回了无法解析的数据')
  return sessionFrom(body, username)
}

export function desktopLoginUserKey(userName: string): string {
  return userName.trim()
}

function normalizeApiBaseUrl(value: string): string {
  const url = new URL(value)
  if (!['http:', 'https:'].includes(url.protocol) || url.username || url.password || url.search || url.hash)
    throw new Error(`无效的 API 基地址: ${JSON.stringify(value)}`)
  return withoutTrailingSlashes(url.href)
}

function refusal(status: number, message: string): DesktopLoginError {
  return status === 400 || status === 401
    ? new DesktopLoginError('invalid-credentials', message || WRONG_CREDENTIALS)
    : new DesktopLoginError('server', message || `请求失败 (${status})`)
}

/** Empty when the ERP gave none. */
function extractErrorMessage(body: unknown): string {
  for (const field of isRecord(body) ? [body.message, body.error] : []) {
    if (typeof field === 'string') return field
    if (Array.isArray(field)) return field.join('；')
  }
  return ''
}

function sessionFrom(body: unknown, submittedName: string): DesktopLoginSession {
  if (!isRecord(body) || body.valid !== true || typeof body.token !== 'string' || !body.token)
    throw new DesktopLoginError('invalid-credentials', WRONG_CREDENTIALS)
  const userName = trimmed(body.userName) || trimmed(body.id) || submittedName
  const userKey = desktopLoginUserKey(userName)
  // A key that cannot be remembered would fail the whole start; here the user is at least told why.
  if (!USER_KEY.test(userKey) || !validDesktopUserKey(userKey))
    throw new DesktopLoginError('server', `账号名「${userName}」不能用作数据目录名，请联系管理员调整账号名`)
  return Object.freeze({
    token: body.token,
    userKey,
    userName,
    displayName: trimmed(body.displayName) || null,
  })
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}
