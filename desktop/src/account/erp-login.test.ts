import type { Fault } from 'stand-in-services/local-service'
import { expect, onTestFinished, test, vi } from 'vitest'
import { testErp } from '../../testing/erp.ts'
import { desktopErpLogin, LOGIN_TIMEOUT_MS } from './erp-login.ts'

const ALICE = { username: 'alice', password: 'any' }
const WRONG = '账号或密码不正确'
const UNREACHABLE = '无法连接登录服务，请检查网络后重试'
const granted = (fields: object) => ({ json: { valid: true, token: ' t ', ...fields } })
const unfit = (userName: string): [Fault, string, string] => [
  granted({ userName }),
  'server',
  `账号名「${userName}」不能用作数据目录名，请联系管理员调整账号名`,
]

test('signs in with the trimmed name and the password as typed', async () => {
  const erp = await testErp()
  const session = await desktopErpLogin(`${erp.root}//`, { username: ' alice ', password: erp.password })
  expect(session).toEqual({
    token: expect.any(String),
    userKey: 'alice',
    userName: 'alice',
    displayName: '陈晓雯',
  })

  await expect(desktopErpLogin(erp.root, { username: '  ', password: ' p ' })).rejects.toThrow(WRONG)
  expect(String(erp.requests[1]?.body)).toBe('{"username":"admin","password":" p "}')
})

test.for<[object, string, string | null]>([
  [{ userName: ' a.b_c-1 ', id: 'other', displayName: ' Ann ' }, 'a.b_c-1', 'Ann'],
  [{ userName: ' ', id: ' u7 ', displayName: ' ' }, 'u7', null],
  [{ id: 7 }, 'alice', null],
])('takes the identity from the answer %j', async ([fields, userKey, displayName]) => {
  const erp = await testErp()
  erp.fail(granted(fields))
  expect(await desktopErpLogin(erp.root, ALICE)).toEqual({
    token: ' t ',
    userKey,
    userName: userKey,
    displayName,
  })
})

test.for<[Fault, string, string]>([
  [{ status: 401, json: { message: '已锁定' } }, 'invalid-credentials', '已锁定'],
  [{ status: 400 }, 'invalid-credentials', WRONG],
  [{ status: 503, json: { error: ['甲', '乙'] } }, 'server', '甲；乙'],
  [{ status: 500, json: { message: '', error: 'unread' } }, 'server', '请求失败 (500)'],
  [{ status: 307, headers: { location: '/elsewhere' } }, 'server', '请求失败 (307)'],
  [{ body: '<html>' }, 'server', '登录服务返回了无法解析的数据'],
  [granted({ valid: 'true' }), 'invalid-credentials', WRONG],
  [granted({ token: '' }), 'invalid-credentials', WRONG],
  ['drop', 'network', UNREACHABLE],
  ...['a/b', '张三', '-a', 'a..b', 'a'.repeat(256)].map(unfit),
])('explains the answer %j after one request', async ([fault, code, message]) => {
  const erp = await testErp()
  erp.fail(fault)
  await expect(desktopErpLogin(erp.root, ALICE)).rejects.toMatchObject({ code, message })
  expect(erp.requests).toHaveLength(1)
})

test('gives up on an ERP that never answers', async () => {
  const erp = await testErp()
  erp.fail('hang')
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const failure = desktopErpLogin(erp.root, ALICE).catch((cause: unknown) => cause)
  await vi.waitUntil(() => erp.requests.length > 0, 10_000)
  vi.advanceTimersByTime(LOGIN_TIMEOUT_MS)
  expect(await failure).toMatchObject({ code: 'network', message: UNREACHABLE })
})

test('sends the password to no root but a plain HTTP one', async () => {
  const request = vi.fn()
  for (const root of ['ftp://erp', 'https://u:p@erp', 'https://erp?a=1', 'https://erp#a'])
    await expect(desktopErpLogin(root, ALICE, request)).rejects.toThrow(`无效的 API 基地址: "${root}"`)
  expect(request).not.toHaveBeenCalled()
})
