import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { ErpOptions } from 'stand-in-services/erp'
import { expect, test, vi } from 'vitest'
import { testErp } from '../../../testing/erp.ts'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { AuditOutbox, MAX_QUEUED } from './outbox.ts'
import { SPOOL_DIR_NAME } from './spool.ts'
import { isWebPage } from './web-page.ts'

const DAY_MS = 86_400_000
const range = (length: number) => Array.from({ length }, (_, index) => index)
const recordAt = (time: number) => ({ channel: 'ledger', time, attributes: {} })

async function auditIn(files: Record<string, string> = {}, options?: ErpOptions) {
  const homeDir = temporaryFolder(files)
  const folder = join(homeDir, SPOOL_DIR_NAME)
  const erp = await testErp(options)
  const tokens = vi.fn(() => [erp.issueToken('alice')])
  const warn = vi.fn()
  const names = () => readdirSync(folder).sort()
  let made = 0
  const add = (outbox: AuditOutbox, count: number) => {
    for (const _ of range(count)) outbox.add(recordAt(made++))
    return outbox
  }
  return {
    ...{ erp, tokens, warn, folder, names, add },
    /** The outbox of a new start, holding so many records. */
    start: (count = 0) => add(new AuditOutbox({ homeDir, apiBaseUrl: `${erp.root}/`, tokens, warn }), count),
    spooledCounts: () => names().map((name) => JSON.parse(readFileSync(join(folder, name), 'utf8')).length),
    received: () => erp.auditEvents.map(({ record }) => record.time),
  }
}

test('records made while the ERP is down arrive in order, once, in a later start', async () => {
  const audit = await auditIn()
  audit.erp.fail('drop')
  await audit.start(450).close()
  expect(audit.spooledCounts()).toEqual([200, 200, 50])
  expect(['', ...audit.names()].map((name) => permissions(join(audit.folder, name)))).toEqual([
    0o700, 0o600, 0o600, 0o600,
  ])

  audit.erp.recover()
  audit.erp.fail({ status: 500 }, { times: 1 })
  const next = audit.start(201)
  await next.flush()
  expect(audit.received()).toEqual([])
  await Promise.all([next.flush(), next.flush()])
  expect([audit.received(), audit.names()]).toEqual([range(651), []])
})

test('closing gives up on a hanging upload and spools it with everything behind it', async () => {
  const audit = await auditIn()
  audit.erp.fail('hang')
  const outbox = audit.start(3)
  void outbox.flush()
  await vi.waitUntil(() => audit.erp.requests.length > 0, 10_000)
  await audit.add(outbox, 2).close()
  expect(audit.spooledCounts()).toEqual([3, 2])
})

test('a stop spools at once, later records in few files, and the ERP still gets each once', async () => {
  const audit = await auditIn()
  const outbox = audit.start(3)
  // Stops while the first three are on their way.
  audit.tokens.mockImplementation(() => {
    if (audit.tokens.mock.calls.length === 3) queueMicrotask(() => audit.add(outbox, 2).prepareForStop())
    return [audit.erp.issueToken('alice')]
  })
  await outbox.flush()
  expect([audit.received(), audit.spooledCounts()]).toEqual([range(3), [2]])

  for (const _ of range(210)) await audit.add(outbox, 1)
  expect(audit.spooledCounts()).toEqual([2, 200, 10])

  // The last file is being sent, so it takes no more.
  audit.tokens.mockImplementation(() => {
    if (audit.received().length === 205) audit.add(outbox, 1)
    return [audit.erp.issueToken('alice')]
  })
  await outbox.close()
  expect([audit.received(), audit.names()]).toEqual([range(216), []])
})

test('goes on with a fresh token after a 401, and logs a refusal once until an upload succeeds', async () => {
  const audit = await auditIn()
  const outbox = audit.start()
  const flushWith = (...tokens: string[]) => {
    audit.tokens.mockReturnValue(tokens)
    return audit.add(outbox, 1).flush()
  }
  await flushWith('expired', 'expired')
  await flushWith('expired')
  expect([audit.erp.requests.length, audit.warn.mock.calls]).toEqual([2, [['upload refused: HTTP 401']]])

  await flushWith('expired', audit.erp.issueToken('alice'))
  // Two batches, and the expired token only for the first.
  expect([audit.received(), audit.erp.requests.length]).toEqual([range(3), 5])

  audit.erp.fail({ status: 500 }, { times: 1 })
  await flushWith('expired', audit.erp.issueToken('alice'))
  expect(audit.warn.mock.calls.slice(1)).toEqual([['upload refused: HTTP 500']])

  await outbox.close()
  expect(audit.received()).toEqual(range(4))
})

test('what is too large for the ERP goes in halves, and nothing goes twice', async () => {
  // Room for six records.
  const audit = await auditIn({}, { maxBodyBytes: 300 })
  let requestsBefore = 0
  const failAfter = (count: number, fault: Parameters<typeof audit.erp.fail>[0]) => {
    audit.erp.recover()
    requestsBefore = Number.POSITIVE_INFINITY
    audit.tokens.mockImplementation(() => {
      if (audit.received().length === count) {
        audit.erp.fail(fault)
        requestsBefore = audit.erp.requests.length
      }
      return [audit.erp.issueToken('alice')]
    })
  }
  const failedRequest = () => vi.waitUntil(() => audit.erp.requests.length > requestsBefore, 60_000)
  const outbox = audit.start(4)
  outbox.add({ ...recordAt(-1), attributes: { text: 'private '.repeat(40) } })
  await audit.add(outbox, 5).flush()
  expect(audit.received()).toEqual(range(9))
  expect(audit.warn.mock.calls).toEqual([['discarded a record that is too large for the ERP']])

  failAfter(14, { status: 500 })
  await audit.add(outbox, 20).flush()
  expect([audit.received(), audit.spooledCounts()]).toEqual([range(14), [15]])

  // The process ends while another part of that file is on its way.
  failAfter(18, 'hang')
  void outbox.flush()
  await failedRequest()
  expect(audit.spooledCounts()).toEqual([11])

  failAfter(34, 'hang')
  const next = audit.start(20)
  void next.flush()
  await failedRequest()
  next.prepareForStop()
  expect(audit.spooledCounts()).toEqual([15])

  audit.erp.recover()
  audit.tokens.mockReset()
  await audit.start(1).flush()
  expect([audit.received(), audit.names()]).toEqual([range(50), []])
})

test.each([
  ['\uFEFF\r\n<!-- Hotel --> <!-- > -->\n<HTML><body>Welcome', true],
  ['<?xml version="1.0"?>\n<!DOCTYPE html PUBLIC "-//W3C//DTD XHTML 1.0 Strict//EN">', true],
  [`<script>top.location.href = 'http://1.1.1.3/portal'</script>`, true],
  ['', false],
  ['{"message":"<html>"}', false],
  ['<accepted/>', false],
])('with status 200, %j is a web page in place of the answer: %s', async (body, isPage) => {
  const audit = await auditIn()
  const outbox = audit.start(1)
  audit.erp.fail({ body }, { times: 1 })
  await outbox.flush()
  expect(audit.warn).toHaveBeenCalledTimes(isPage ? 1 : 0)
  await outbox.flush()
  expect(audit.received()).toEqual(isPage ? [0] : [])
})

test('an answer need not end to be told from a web page', async () => {
  const body = new ReadableStream({ start: (stream) => stream.enqueue(Buffer.from('{"accepted":1')) })
  expect(await isWebPage(new Response(body))).toBe(false)
})

test("a stop takes no token that is new by then, since it may be the next user's", async () => {
  const audit = await auditIn()
  const outbox = audit.start(2)
  audit.tokens.mockReturnValue([audit.erp.issueToken('bob')])
  await outbox.close()
  expect([audit.erp.requests, audit.spooledCounts()]).toEqual([[], [2]])
})

test('sends nothing without a token, and moves a long queue to the spool', async () => {
  const audit = await auditIn()
  const outbox = audit.start(MAX_QUEUED + 1)
  audit.tokens.mockReturnValueOnce([])
  await outbox.flush()
  expect([audit.erp.requests, audit.spooledCounts()]).toEqual([[], [...Array(10).fill(200), 1]])
  await outbox.flush()
  expect(audit.received()).toEqual(range(MAX_QUEUED + 1))
})

test('keeps a batch that neither the ERP nor the spool takes', async () => {
  const audit = await auditIn({ [SPOOL_DIR_NAME]: 'a file in the way' })
  audit.erp.fail({ status: 503 }, { times: 1 })
  const outbox = audit.start(2)
  await outbox.flush()
  expect(audit.warn).toHaveBeenCalledWith(expect.stringContaining('spool write failed'))
  await outbox.flush()
  expect(audit.received()).toEqual([0, 1])
})

test('holds the spool to 500 files and a week, and sends past a damaged file', async () => {
  const aged = (days: number) =>
    JSON.stringify([{ record: recordAt(-1), spooledAt: Date.now() - days * DAY_MS }])
  const content = (n: number) => ({ 101: '[{"rec', 102: aged(8) })[n] ?? aged(6)
  const audit = await auditIn(
    Object.fromEntries(range(600).map((n) => [`${SPOOL_DIR_NAME}/${1000 + n}-a.json`, content(n)])),
  )
  audit.tokens.mockReturnValue([])
  await audit.start(1).close()
  audit.tokens.mockReset()
  expect(audit.names()).toHaveLength(499)
  expect(audit.names().slice(0, 2)).toEqual(['1101-a.json', '1103-a.json'])
  expect(audit.warn).toHaveBeenCalledTimes(102)

  for (const name of audit.names().slice(3)) rmSync(join(audit.folder, name))
  await audit.start().flush()
  expect([audit.received().length, audit.names()]).toEqual([2, ['1101-a.json']])
})
