/*
 * Plays an ERP on a local service: it signs users in, hands out model provider settings and
 * collects audit records in memory. `startErp` sets up the state of one run, and its `answer`
 * takes a request through the size limit, the sign-in route and the token check before the routes
 * that need a user. The schemas check a body before its handler sees it. The caller gets the
 * password, the token function and the collected events along with the service.
 */
import { createHmac, randomBytes } from 'node:crypto'
import v, { type Infer } from '@tarnel-ai/vettle'
import { type Answer, type LocalService, type ReceivedRequest, startLocalService } from './local-service.ts'
import type { ModelGateway } from './model-gateway.ts'

export interface ErpAccount {
  readonly userName: string
  readonly displayName: string
}

const ACCOUNTS: readonly ErpAccount[] = [
  { userName: 'alice', displayName: '陈晓雯' },
  { userName: 'bob', displayName: '李博' },
]

const Credentials = v.object({ username: v.string(), password: v.string() })
const AuditRecord = v.object({
  channel: v.string(),
  time: v.number(),
  attributes: v.dict(v.unknown()),
  body: v.unknown().optional(),
})
/**
 * A batch is taken whole or not at all: one bad record makes the parse throw before `keep` stores
 * anything.
 */
const AuditBatch = v.object({ records: v.array(AuditRecord) })

export interface AuditEvent {
  /** Whose token the record came with. */
  readonly userName: string
  readonly record: Infer<typeof AuditRecord>
}

export interface ErpOptions {
  /** Assigned to every user, as the provider `local`. Without it nobody has a provider. */
  readonly gateway?: Pick<ModelGateway, 'baseURL' | 'apiKey' | 'model'>
  readonly port?: number
  /** Signs the tokens. A run with the key of an earlier one accepts that run's tokens. */
  readonly tokenKey?: string
  /** Refuses larger requests with 413, like the web server before a real ERP. */
  readonly maxBodyBytes?: number
}

export interface Erp extends LocalService {
  /** The API root, for `DESKTOP_OFFICIAL_API_BASE_URL`. */
  readonly root: string
  readonly accounts: readonly ErpAccount[]
  /** Of every account; made for this run. */
  readonly password: string
  /** The accepted records, in order. */
  readonly auditEvents: readonly AuditEvent[]
  /** A token as a sign-in gives it. */
  issueToken(userName: string): string
}

/** For `fail`'s scope. */
export const ERP_PATHS = {
  login: '/api/auth/login',
  providers: '/api/model-providers/v1/config',
  audit: '/api/audit/agent/v1/events',
} as const

export async function startErp(options: ErpOptions = {}): Promise<Erp> {
  // Without a `tokenKey` the key is random, so another run will not accept this run's tokens.
  // Without `maxBodyBytes` no body is too large, as no length exceeds infinity.
  const { gateway, port, tokenKey = randomBytes(32), maxBodyBytes = Number.POSITIVE_INFINITY } = options
  const password = randomBytes(6).toString('hex')
  // The returned object exposes this same array, so records that arrive later appear in it without
  // another call.
  const auditEvents: AuditEvent[] = []

  // Builds a JWT: header and claims as base64url JSON joined by a dot, then an HMAC-SHA256 over
  // exactly that text. No time or random part goes in, so the same account and key give the same
  // token again. `answer` depends on this.
  function issueToken(userName: string): string {
    const account = ACCOUNTS.find((known) => known.userName === userName)
    if (!account) throw new Error(`the ERP has no account ${userName}`)
    const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url')
    const claims = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(account)}`
    return `${claims}.${createHmac('sha256', tokenKey).update(claims).digest('base64url')}`
  }

  function signIn(given: Infer<typeof Credentials>): Answer {
    const account = ACCOUNTS.find(({ userName }) => userName === given.username)
    if (!account || given.password !== password) return { status: 401, json: { message: '账号或密码不正确' } }
    return { json: { valid: true, token: issueToken(account.userName), ...account } }
  }

  function keep(userName: string, { records }: Infer<typeof AuditBatch>): Answer {
    // The user name comes from the token and not from the batch, so a client cannot choose whom a
    // record is filed under.
    auditEvents.push(...records.map((record) => ({ userName, record })))
    return { json: { accepted: records.length } }
  }

  // Gives undefined when a signed-in request matches no route, which leaves the reply to the local
  // service.
  function answer({ method, path, headers, body, json }: ReceivedRequest): Answer | undefined {
    // Comes first, so a body over the limit gets 413 even on the sign-in route or without a token.
    // A body of exactly the limit passes.
    if (body.length > maxBodyBytes) return { status: 413 }
    // Has to precede the token check, because a client that signs in has no token yet.
    if (method === 'POST' && path === ERP_PATHS.login) return signIn(Credentials(json))
    // Makes the token of each account anew and compares it with the whole header, so no table of
    // sessions is kept. A missing header matches none and leads to the 401 below.
    const userName = ACCOUNTS.map((account) => account.userName).find(
      (name) => headers.authorization === `Bearer ${issueToken(name)}`,
    )
    if (!userName) return { status: 401, json: { message: '登录已失效，请重新登录' } }
    if (method === 'GET' && path === ERP_PATHS.providers) return { json: providerConfig(gateway) }
    if (method === 'POST' && path === ERP_PATHS.audit) return keep(userName, AuditBatch(json))
  }

  const service = await startLocalService(answer, { port })
  return { ...service, root: `${service.origin}/api`, accounts: ACCOUNTS, password, auditEvents, issueToken }
}

/**
 * Without a gateway the list is empty and `default` is left out, so the reply does not point to a
 * provider that it lacks. With one, `default` names the single provider and model listed.
 */
function providerConfig(gateway: ErpOptions['gateway']): object {
  if (!gateway) return { version: 1, providers: [] }
  const { baseURL, apiKey, model } = gateway
  const models = [{ id: model, input: ['text', 'image'] }]
  return {
    version: 1,
    providers: [
      { id: 'local', displayName: 'Local gateway', api: 'openai-completions', baseURL, apiKey, models },
    ],
    default: { provider: 'local', model },
  }
}
