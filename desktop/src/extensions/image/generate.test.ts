/*
 * Runs picture generation end to end against a relay started for each test, and checks the
 * sentences returned, the requests recorded and the files written. `relay.fail` scripts the
 * relay's next answers, good ones included; without it the relay answers with a picture. `studio`
 * gives each caller its own relay and folder and a fixed clock, so file names can be predicted.
 * The last tests go through the plugin and the tool, for registration, a missing attachment store
 * and the card's title.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Context } from '@tarnel-ai/korvel'
import { SessionId } from '@tarnel-ai/tovu-session'
import * as Tools from '@tarnel-ai/tovu-tools'
import { startImageRelay } from 'stand-in-services/image-relay'
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from 'undici'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { type ImageToolConfig, resolveImageToolConfig } from './config.ts'
import { type GenerateImageRequest, generateImageToFile } from './generate.ts'
import * as ImageTool from './plugin.ts'
import { createGenerateImageTool } from './tool.ts'

/**
 * `imageMediaTypeOf` looks at no more than the first three bytes of a JPEG, so these four pass for
 * a picture.
 */
const JPEG = Buffer.from([0xff, 0xd8, 0xff, 0xe0])
const answerWith = (...parts: object[]) => ({ json: { candidates: [{ content: { parts } }] } })

/**
 * The row is spread last, so a test can replace the endpoint or the key as well as add a time
 * limit.
 */
async function studio(row: ImageToolConfig = {}) {
  const relay = await startImageRelay()
  onTestFinished(relay.close)
  const cwd = temporaryFolder()
  const config = resolveImageToolConfig({ endpoint: relay.root, apiKey: 'the-key', ...row }, {})
  // The spaces around the prompt show that it is trimmed, as the edit test expects `a dog` in the
  // request. `Date` counts months from zero, so month 8 gives names that start with
  // `generated-20260921-134501`.
  const draw = (request: Partial<GenerateImageRequest> = {}, signal?: AbortSignal) =>
    generateImageToFile(
      { prompt: ' a dog ', ...request },
      { config, cwd, signal, now: new Date(2026, 8, 21, 13, 45, 1) },
    )
  return { relay, cwd, draw }
}

test('parallel calls of the same second each get a file of their own', async () => {
  const { cwd, draw } = await studio()
  // All three want the same name at once. The exclusive open grants it to one, and the others meet
  // EEXIST and go on to `-2` and `-3`.
  await Promise.all([draw(), draw(), draw()])
  // A hyphen sorts before a dot, which puts the plain name last.
  expect(readdirSync(cwd).sort()).toEqual(
    ['-2', '-3', ''].map((suffix) => `generated-20260921-134501${suffix}.png`),
  )
})

test('an edit sends the reference after the prompt, and saves by signature rather than declared type', async () => {
  const { relay, cwd, draw } = await studio()
  const reference = join(temporaryFolder({ 'dog.png': JPEG }), 'dog.png')
  const data = JPEG.toString('base64')
  // The bytes are a JPEG declared as PNG, so the file must end in `.jpg` and the text must mention
  // the mismatch.
  relay.fail(answerWith({ inlineData: { mimeType: 'image/png', data } }, { text: 'done' }))
  // The same path twice, once with a leading space, must be sent as one reference.
  const { text } = await draw({ reference: [reference, ` ${reference}`], tier: 'fast' })

  // `toMatchObject` compares array lengths too, so this also proves that there was one request
  // with exactly two parts.
  expect(relay.requests).toMatchObject([
    {
      path: expect.stringContaining('/models/gemini-2.5-flash-image:generateContent'),
      headers: { 'x-goog-api-key': 'the-key' },
      json: { contents: [{ parts: [{ text: 'a dog' }, { inlineData: { mimeType: 'image/jpeg', data } }] }] },
    },
  ])
  expect(readFileSync(join(cwd, 'generated-20260921-134501-edit.jpg'))).toEqual(JPEG)
  expect(text).toMatch(
    /^已按参考图改图并写入文件.*\n\n（响应声明 MIME 是 image\/png，字节签名判定为 image\/jpeg/s,
  )
})

// In the second row the white space collapses to `<p> `, four characters, which leaves room for
// 596 of the 700 before the cut at 600. The longer base64 row passes the alphabet check and
// decodes to 4 bytes, so it fails only at the signature.
test.for([
  [{ status: 500 }, 'HTTP 500 Internal Server Error（无响应体）'],
  [{ status: 502, body: `<p>\n\n ${'x'.repeat(700)}` }, `（<p> ${'x'.repeat(596)}…）`],
  [{ body: '<html>' }, '不是 JSON（<html>）'],
  [{ json: { error: { message: 'no model' } } }, '中转返回错误 {"message":"no model"}'],
  [{ json: { promptFeedback: { blockReason: 'SAFETY' } } }, 'blockReason=SAFETY'],
  [
    { json: { candidates: [{ finishReason: 'IMAGE_SAFETY' }] } },
    '没有 inlineData（finishReason=IMAGE_SAFETY）',
  ],
  [answerWith({ text: 'I cannot' }), '模型只回了文字：I cannot'],
  [answerWith({ inlineData: { data: '!!' } }), '不是合法的 base64'],
  [answerWith({ inlineData: { data: 'aHRtbA==' } }), '返回的 4 字节不是'],
  ['drop', '未完成'],
] as const)('turns the relay fault %# into a sentence and writes nothing', async ([fault, sentence]) => {
  const { relay, cwd, draw } = await studio()
  relay.fail(fault)
  // An unknown tier adds a note to the outcome, and this shows that failures carry it as well.
  const outcome = await draw({ tier: 'ultra' })
  expect(outcome).toEqual({ ok: false, text: expect.stringContaining(sentence) })
  expect(outcome.text).toMatch(/^出图失败：.*\n（指定的画质档 ultra 不认识/s)
  expect(readdirSync(cwd)).toEqual([])
})

test("follows a redirect within the relay's origin, and none that leaves it", async () => {
  const { relay, draw } = await studio()
  const stranger = await studio()
  const movedTo = (root: string) => ({
    status: 307,
    headers: { location: `${root}/models/m:generateContent` },
  })

  relay.fail(movedTo(relay.root), { times: 1 })
  expect(await draw()).toMatchObject({ ok: true })

  // The first hop stays within the origin and the second leaves it, so the second 307 comes back
  // as the answer and the stranger is never asked.
  relay.fail(movedTo(relay.root), { times: 1 })
  relay.fail(movedTo(stranger.relay.root), { times: 1 })
  expect((await draw()).text).toBe('出图失败：中转返回 HTTP 307 Temporary Redirect（无响应体）。')
  expect(stranger.relay.requests).toEqual([])

  // Without `times` the relay redirects every request, and the last 307 is returned once the
  // redirect limit is reached.
  relay.fail(movedTo(relay.root))
  expect((await draw()).text).toContain('HTTP 307')
})

test('gives up at its deadline, and on a reference that is no picture file', async () => {
  const { relay, draw } = await studio({ timeoutMs: 20 })
  relay.fail('hang')
  expect((await draw()).text).toContain('请求超过 20ms 未返回')
  // Both references fail before anything is sent, so it does not matter that the relay still
  // hangs.
  expect((await draw({ reference: '/dev/zero' })).text).toContain('读不到参考图 /dev/zero')
  expect((await draw({ reference: join(temporaryFolder({ a: 'GIF89a' }), 'a') })).text).toContain(
    '不能当参考图',
  )
})

test("waits as long as its deadline allows, whatever the platform's own limits", async () => {
  const platform = getGlobalDispatcher()
  // The dispatcher belongs to the whole process, so it has to be put back even when the test
  // fails.
  onTestFinished(() => setGlobalDispatcher(platform))
  // Node checks these limits once a second.
  setGlobalDispatcher(new Agent({ headersTimeout: 1, bodyTimeout: 1 }))
  // It promises 99 bytes and sends one: the headers arrive, and the wait happens while the body is
  // read.
  const stalledBody = { headers: { 'content-length': '99' }, body: '{' }
  const texts = ['hang' as const, stalledBody].map(async (fault) => {
    // Three seconds leave time for those checks to run, so limits of 1 ms would end the request
    // first if they still applied.
    const { relay, draw } = await studio({ timeoutMs: 3000 })
    relay.fail(fault)
    return (await draw()).text
  })
  expect(await Promise.all(texts)).toEqual([
    expect.stringContaining('未完成（请求超过 3000ms 未返回'),
    expect.stringContaining('读取失败（请求超过 3000ms 未返回'),
  ])
})

test("counts the session's stop and the registry's budget as cancellations", async () => {
  const { relay, draw } = await studio()
  relay.fail('hang')
  // The first signal's reason is a plain string, recognised only by comparing it with the caller's
  // reason. The second fails with a TimeoutError, which must not be mistaken for the tool's own
  // deadline.
  for (const signal of [AbortSignal.abort('stopped by the user'), AbortSignal.timeout(20)])
    expect((await draw({}, signal)).text).toContain('请求被取消')
})

test('never quotes the key or the access token, even half of it at the cut', async () => {
  const { relay, draw } = await studio()
  // The token is the path segment just before `/v1beta`, the place where `relaySecretsRedactor`
  // looks for it.
  const token = String(relay.root.split('/').at(-2))
  // The token starts at character 589, so a cut at 600 made before redaction would leave its first
  // 11 characters in the sentence.
  relay.fail({ status: 404, body: `the-key ${'x'.repeat(580)} ${token}` })
  // The unclosed bracket makes the address unparsable, and the resulting error is one that may
  // repeat it.
  const unparsable = await studio({ endpoint: 'http://[relay/short-token/v1beta' })
  const mislabelled = await studio()
  mislabelled.relay.fail(answerWith({ inlineData: { mimeType: 'the-key', data: JPEG.toString('base64') } }))
  const texts = (await draw()).text + (await unparsable.draw()).text + (await mislabelled.draw()).text
  for (const secret of ['the-key', token.slice(0, 8), 'short-token']) expect(texts).not.toContain(secret)
})

test('the tool still saves the picture without an attachment store, and leaves with its plugin', async () => {
  const { relay, cwd } = await studio()
  const ctx = new Context()
  await ctx.plugin(Tools)
  // Only the tools plugin is loaded beside this one, so no attachment store can be found.
  const plugin = ctx.plugin(ImageTool, { endpoint: relay.root })
  await plugin
  const session = {
    header: { type: 'session', version: 3, id: SessionId('session'), createdAt: 0, cwd },
  } as const
  const result = await ctx.tools
    .get('generate_image')
    ?.execute({ prompt: 'a dog' }, { session, signal: new AbortController().signal })

  expect(result).toMatchObject({
    ok: true,
    filename: readdirSync(cwd)[0],
    text: expect.stringContaining('没有挂载会话附件服务'),
  })
  await plugin.dispose()
  expect(ctx.tools.get('generate_image')).toBeUndefined()
})

// A tier that is no string counts as none given, and a reference counts only as a non-empty array.
test.for([
  [{ prompt: 'a dog', tier: 'fast', reference: ['/a.png'] }, '按参考图改图（快速档）：a dog'],
  [{ prompt: 'a dog', tier: 3, reference: '/a.png' }, '生成图片（商用档）：a dog'],
  [{ prompt: ['a dog'], reference: [] }, '生成图片（商用档）：'],
  [null, '生成图片（商用档）：'],
] as const)('shows a card for %j, which the model sent unchecked', ([args, title]) => {
  const tool: Tools.Tool = createGenerateImageTool(new Context(), resolveImageToolConfig({}, {}))
  expect(tool.presentCall?.(args)).toMatchObject({ title })
})
