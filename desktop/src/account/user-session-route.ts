// The page signs users in and out by itself, but the launcher decides whose home runs. This keeps them in step.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { attempt } from '../contracts/attempt.ts'
import { isRecord } from '../contracts/records.ts'
import type { SwitchUserSession } from '../contracts/runtime.ts'
import type {
  DesktopUserSessionRequest,
  DesktopUserSessionResponse,
} from '../contracts/user-session-contract.ts'
import { answerJson } from '../plugin-kit/http/answers.ts'
import { readJsonBody } from '../plugin-kit/http/body.ts'
import {
  clearDesktopLoginMemory,
  readDesktopLoginMemory,
  validDesktopUserKey,
  writeDesktopLoginMemory,
} from './login-memory.ts'

export const MAX_SESSION_BODY_BYTES = 8192

export interface DesktopUserSessionRouteOptions {
  readonly userDataDir: string
  readonly reports: UserSessionReports
  isRunningHome(homeDir: string): boolean
  /** Switches without a session. The empty key stands for a sign-out. */
  scheduleAccountSwitch(userKey: string): Promise<void>
  switchWithSession?(session: SwitchUserSession): Promise<void>
  reportError(cause: unknown): void
}

type Answer = readonly [status: number, body: DesktopUserSessionResponse]

const NOT_RECORDED = 'user session could not be recorded'

/** What the reports to one Host share. */
export class UserSessionReports {
  /** The key that the launcher is switching to, empty for a sign-out. It drops any further sign-in. */
  leavingFor: string | undefined
  #tail: Promise<unknown> = Promise.resolve()

  /** One at a time: a sign-in that was still writing would otherwise undo a later sign-out. */
  inTurn(record: () => Promise<Answer>): Promise<Answer> {
    const answer = this.#tail.then(record)
    this.#tail = Promise.allSettled([answer])
    return answer
  }
}

export async function handleDesktopUserSessionRequest(
  request: IncomingMessage,
  response: ServerResponse,
  options: DesktopUserSessionRouteOptions,
): Promise<void> {
  const [status, body] = await answerTo(request, options).catch((cause: unknown) => {
    options.reportError(cause)
    return refusal(500, NOT_RECORDED)
  })
  answerJson(response, status, body)
}

async function answerTo(request: IncomingMessage, options: DesktopUserSessionRouteOptions): Promise<Answer> {
  if (request.method !== 'POST') return refusal(405, 'method not allowed')
  const body = await readJsonBody(request, MAX_SESSION_BODY_BYTES, {}).catch(() => undefined)
  if (body === undefined) return refusal(400, 'invalid JSON request')
  const report = parseReport(body)
  if (!report) return refusal(400, 'invalid session request')
  return options.reports.inTurn(() => (report.signedIn ? signIn(report, options) : signOut(options)))
}

function refusal(status: number, message: string): Answer {
  return [status, { recorded: false, relaunchRequired: false, message }]
}

function parseReport(body: unknown): DesktopUserSessionRequest | undefined {
  if (!isRecord(body)) return undefined
  const { userKey, userName, displayName, signedIn, token } = body
  if (typeof userKey !== 'string' || typeof userName !== 'string' || typeof signedIn !== 'boolean')
    return undefined
  // The memory keeps keys trimmed; comparing or switching with the padded one would name a second home.
  if (!validDesktopUserKey(userKey) || !validDesktopUserKey(userKey.trim())) return undefined
  return {
    userKey: userKey.trim(),
    userName,
    signedIn,
    ...(typeof displayName === 'string' && { displayName }),
    ...(typeof token === 'string' && token && { token }),
  }
}

async function signOut(options: DesktopUserSessionRouteOptions): Promise<Answer> {
  options.reports.leavingFor = ''
  let recorded = true
  await clearDesktopLoginMemory(options.userDataDir).catch((cause: unknown) => {
    options.reportError(cause)
    recorded = false
  })
  // Either way: the user's work must leave the screen.
  await options.scheduleAccountSwitch('')
  const message = recorded ? 'signed out; returning to the login page' : NOT_RECORDED
  return [recorded ? 200 : 500, { recorded, relaunchRequired: true, message }]
}

async function signIn(
  { userKey, displayName, token }: DesktopUserSessionRequest,
  options: DesktopUserSessionRouteOptions,
): Promise<Answer> {
  const { userDataDir, reports } = options
  if (reports.leavingFor !== undefined && reports.leavingFor !== userKey) return refusal(409, NOT_RECORDED)
  const previous = attempt(() => readDesktopLoginMemory(userDataDir))?.state
  const { homeDir } = await writeDesktopLoginMemory(userDataDir, { userKey, displayName })
  // The memory names a newcomer from their first report on, while the previous user's Host is still answering.
  if (previous?.userKey === userKey && options.isRunningHome(homeDir))
    return [200, { recorded: true, relaunchRequired: false }]

  try {
    await (options.switchWithSession?.({ userKey, displayName, token }) ??
      options.scheduleAccountSwitch(userKey))
  } catch (cause) {
    // Nobody was switched, so the next start belongs to the same user as this one.
    const restored = previous
      ? writeDesktopLoginMemory(userDataDir, previous)
      : clearDesktopLoginMemory(userDataDir)
    await restored.catch(options.reportError)
    throw cause
  }
  reports.leavingFor = userKey
  return [200, { recorded: true, relaunchRequired: true, message: `account switched; entering ${homeDir}` }]
}
