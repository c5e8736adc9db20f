/*
 * Checks that the two seeds add or refresh a single field in a settings document and otherwise
 * leave the user's text alone. Each case stores a document in a temporary folder, runs a seed with
 * a mocked logger, and compares the exact text and the messages. Comparing text rather than parsed
 * values is what catches lost comments, changed line endings or wrong indentation.
 */
import { chmodSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { seedChatTranscriptView } from './transcript-view-seed.ts'
import { seedWelcomeNoticeAcknowledgement } from './welcome-notice-seed.ts'

/**
 * With undefined content no file is created and the path leads nowhere, which is how a first start
 * looks to a seed.
 */
function document(content: string | undefined, name = 'settings.yaml') {
  const path = join(temporaryFolder(content === undefined ? {} : { [name]: content }), name)
  return { path, text: () => readFileSync(path, 'utf8'), logger: { info: vi.fn(), warn: vi.fn() } }
}

describe('the transcript seed', () => {
  const FIELD = '  transcriptView: normal\n'

  // The field goes in as the first of its section, at the indentation of its siblings: four spaces
  // where `other` has four. A `transcriptView` in section `a` does not count as the user's choice,
  // and CRLF documents get a CRLF line.
  it.each([
    [undefined, `ui-chat:\n${FIELD}`],
    ['a:\n  transcriptView: compact\n\n\n', `a:\n  transcriptView: compact\nui-chat:\n${FIELD}`],
    ['ui-chat: # mine\n  other: 1\n', `ui-chat: # mine\n${FIELD}  other: 1\n`],
    ['ui-chat:', `ui-chat:\n${FIELD}`],
    ['ui-chat: {}  # reset\nb: 1\n', `ui-chat: # reset\n${FIELD}\nb: 1\n`],
    ['ui-chat:\n    other: 1\n', `ui-chat:\n  ${FIELD}    other: 1\n`],
    ['{}\n', `ui-chat:\n${FIELD}`],
    ['"ui-chat":\n  other: 1\n', `"ui-chat":\n${FIELD}  other: 1\n`],
    ['\uFEFFui-chat:\n  other: 1\n', `\uFEFFui-chat:\n${FIELD}  other: 1\n`],
    ['ui-chat:\r\n  other: 1\r\n', 'ui-chat:\r\n  transcriptView: normal\r\n  other: 1\r\n'],
  ])('extends %j, once', async (before, after) => {
    const { path, text, logger } = document(before)
    expect(await seedChatTranscriptView(path, { logger })).toBe(true)
    // The second run finds the value stored by the first and must neither write nor log again, as
    // the single `info` call below confirms.
    expect(await seedChatTranscriptView(path, { logger })).toBe(false)
    expect(text()).toBe(after)
    expect(logger.info.mock.calls).toEqual([
      [`tovu-plugin-desktop: seeded ui-chat.transcriptView=normal into ${path}`],
    ])
  })

  // The third column is the expected warning. Undefined marks documents that are left in silence:
  // a field that is present counts as chosen even when it is empty or null.
  it.each([
    ['a.yaml', 'ui-chat:\n# note\n    "transcriptView": compact # mine\n', undefined],
    ['a.yaml', 'ui-chat:\n  transcriptView:\n', undefined],
    ['a.yaml', 'ui-chat: {other: 1}\n', 'cannot extend safely'],
    ['a.yaml', '{a: 1}\n', 'cannot extend safely'],
    ['a.yaml', 'a: |+\n  text\n\n\n', 'cannot extend safely'],
    ['a.yaml', 'a: [', 'cannot extend safely'],
    ['a.json', '{"ui-chat":{"transcriptView":null}}', undefined],
    ['a.json', '{"ui-chat":1}', undefined],
    ['a.json', '{', 'is not valid JSON'],
    ['a.json', '[]', 'is not a map of namespace sections'],
  ])('leaves %s holding %j as it is', async (name, content, warning) => {
    const { path, text, logger } = document(content, name)
    expect(await seedChatTranscriptView(path, { logger })).toBe(false)
    expect(text()).toBe(content)
    expect(logger.warn.mock.calls).toEqual(warning ? [[expect.stringContaining(warning)]] : [])
  })

  it('extends a JSON document and keeps its mode', async () => {
    const { path, text } = document('{"ui-chat":{"a":1},"b":2}', 'settings.json')
    // Set explicitly, so that the mode checked afterwards can only have been carried over from the
    // replaced file.
    chmodSync(path, 0o640)
    await seedChatTranscriptView(path)
    // JSON is reprinted as a whole, so the compact input comes back indented by two spaces, with
    // its key order kept.
    expect(text()).toBe(
      `${JSON.stringify({ 'ui-chat': { a: 1, transcriptView: 'normal' }, b: 2 }, null, 2)}\n`,
    )
    expect(permissions(path)).toBe(0o640)
  })
})

describe('the welcome seed', () => {
  // The caller supplies the space after the colon, so an empty string yields a field with no value
  // at all.
  const section = (value: string) => `ui-onboarding:\n  welcomeNoticeVersion:${value}\n`
  const OTHER = 'a:\n  welcomeNoticeVersion: keep-me\n'

  // Undefined means the text must not change: the stored version is newer, is the same in other
  // quotes, or carries an anchor through which `a` would change too. An older or empty value is
  // replaced and its trailing comment kept.
  it.each([
    [OTHER, OTHER + section(' 2026-08-13.1')],
    [OTHER + section('   "2026-01-01.0"'), OTHER + section(' 2026-08-13.1')],
    [section(' 2026-01-01.0 # seen'), section(' 2026-08-13.1 # seen')],
    [section('') + OTHER, section(' 2026-08-13.1') + OTHER],
    [section(' # none'), section(' 2026-08-13.1 # none')],
    [section(' 9999-99-99.9 # newer'), undefined],
    [section(" '2026-08-13.1'"), undefined],
    [`${section(' &v 2026-01-01.0')}a: *v\n`, undefined],
  ])('turns %j into %j', async (before, after) => {
    const { path, text, logger } = document(before)
    await seedWelcomeNoticeAcknowledgement(path, { logger })
    expect(text()).toBe(after ?? before)
    expect(logger.info).toHaveBeenCalledTimes(after ? 1 : 0)
  })
})

it('never takes an unreadable document for an empty one', async () => {
  const { path } = document(undefined)
  // A link to itself fails with ELOOP instead of ENOENT. Only ENOENT may count as an empty
  // document, since otherwise the seed would replace what it could not read.
  symlinkSync(path, path)
  await expect(seedChatTranscriptView(path)).rejects.toThrow('ELOOP')
  await expect(seedWelcomeNoticeAcknowledgement(path)).rejects.toThrow('ELOOP')
})
