/*
 * Reads the relay's answer into either the base64 of a picture or a sentence that says why there
 * is none. The checks run from the outside in: empty body, JSON, reported error, blocked prompt,
 * candidates, and last the parts of the first candidate.
 */
import { attemptJson } from '../../contracts/attempt.ts'
import { isRecord } from '../../contracts/records.ts'
import { cutRelayText, type Redact } from './quoting.ts'

export interface DecodedImageResponse {
  readonly ok: true
  readonly base64: string
  /** May be missing or wrong. */
  readonly declaredMediaType?: string
  readonly text?: string
}

export interface FailedImageResponse {
  readonly ok: false
  readonly message: string
}

export type ImageResponseDecoded = DecodedImageResponse | FailedImageResponse

/**
 * These three accept a value of any shape and fall back to undefined, an empty list or an empty
 * string, so a malformed answer ends in a sentence rather than a TypeError.
 */
const field = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)
const items = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const text = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

export function decodeImageResponseText(
  body: string,
  redact: Redact = (quoted) => quoted,
): ImageResponseDecoded {
  const quote = (quoted: string) => cutRelayText(redact(quoted))
  const failed = (why: string): FailedImageResponse => ({ ok: false, message: `出图失败：${why}。` })

  if (!body.trim()) return failed('中转返回了空响应体，且没有 JSON 错误信息')
  const answer = attemptJson(body)
  if (answer === undefined) return failed(`中转返回的不是 JSON（${quote(body)}）`)
  if (!isRecord(answer)) return failed(`中转返回的 JSON 不是对象（${quote(body)}）`)
  // The presence of the field is enough, whatever its value, and it outranks a picture in the same
  // answer.
  if ('error' in answer) {
    return failed(
      `中转返回错误 ${quote(typeof answer.error === 'string' ? answer.error : JSON.stringify(answer.error))}`,
    )
  }
  const blockReason = text(field(answer.promptFeedback, 'blockReason'))
  if (blockReason)
    return failed(`请求被安全策略拦截（blockReason=${quote(blockReason)}），换个说法/去掉被拦内容再试`)
  const [candidate] = items(answer.candidates)
  if (candidate === undefined) return failed(`响应里没有 candidates（${quote(body)}）`)

  const parts = items(field(field(candidate, 'content'), 'parts'))
  const texts = parts.map((part) => text(field(part, 'text'))).filter(Boolean)
  // The first part with non-empty data wins; text parts may come before it.
  const image = parts.map((part) => field(part, 'inlineData')).find((inline) => text(field(inline, 'data')))
  if (!image) {
    const finishReason = text(field(candidate, 'finishReason'))
    const ending = finishReason && `（finishReason=${quote(finishReason)}）`
    const detail =
      texts.length > 0 ? `模型只回了文字：${quote(texts.join(' '))}` : `响应里没有 inlineData${ending}`
    return failed(`响应里没有图片数据（${detail}）`)
  }
  const base64 = text(field(image, 'data'))
  // `Buffer.from` skips characters outside the alphabet instead of failing, so a damaged text such
  // as `!!` has to be caught here.
  if (/[^A-Za-z0-9+/=\s]/.test(base64)) return failed('inlineData.data 不是合法的 base64 文本')
  return {
    ok: true,
    base64,
    declaredMediaType: quote(text(field(image, 'mimeType'))) || undefined,
    text: texts.join('\n') || undefined,
  }
}
