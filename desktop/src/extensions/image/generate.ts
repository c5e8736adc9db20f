/*
 * Turns one request into a picture file and a text for the model. The tier decides the model, then
 * the references are loaded, the relay is asked, its answer is decoded and the bytes are
 * identified, and only after that is anything written to disk. A step that fails throws a finished
 * sentence, which one catch turns into a failed outcome. Errors and answers from the relay are
 * redacted before a sentence quotes them.
 */
import { basename, resolve } from 'node:path'
import type { ImageMediaType } from '@tarnel-ai/tovu-attachment'
import type { Dispatcher } from 'undici'
import { maskSecrets } from '../../base/mask-secrets.ts'
import { sha256 } from '../../base/sha256.ts'
import { errorMessage } from '../../contracts/errors.ts'
import {
  IMAGE_TIER_LABELS,
  type ImageTierChoice,
  type ResolvedImageToolConfig,
  resolveImageModel,
} from './config.ts'
import { imageMediaTypeOf } from './media-type.ts'
import { cutRelayText, relaySecretsRedactor } from './quoting.ts'
import { fetchWithinOrigin } from './redirects.ts'
import { loadImageReferences, normalizeReferences } from './references.ts'
import { buildGenerateContentBody, type GenerateContentBody, generateContentEndpoint } from './request.ts'
import { decodeImageResponseText } from './response.ts'
import { generatedImageFilename, saveUnderFreeName } from './saving.ts'

export interface GenerateImageRequest {
  readonly prompt: string
  readonly tier?: string
  /**
   * One path or several; blank entries and repeats are dropped before loading.
   */
  readonly reference?: string | readonly string[]
  /** These two are accepted for older callers, and ignored. */
  readonly size?: string
  readonly quality?: string
}

export interface GenerateImageOptions {
  readonly config: ResolvedImageToolConfig
  /**
   * A blank value means the process's working directory.
   */
  readonly cwd: string
  readonly signal?: AbortSignal
  /**
   * Used only for the file name; the current time when absent.
   */
  readonly now?: Date
  readonly fetchImpl?: typeof fetch
}

/**
 * `bytes` and `sha256` describe `data`, the same bytes that were written. `path` and `filename`
 * are those of the file really created, which may carry a number.
 */
export interface GeneratedImage {
  readonly ok: true
  readonly text: string
  readonly filename: string
  readonly path: string
  readonly bytes: number
  readonly sha256: string
  readonly mediaType: ImageMediaType
  readonly edited: boolean
  readonly data: Uint8Array
}

export interface FailedImage {
  readonly ok: false
  readonly text: string
}

export type GenerateImageOutcome = GeneratedImage | FailedImage

/** Never rejects: a failure is a sentence that tells the model what went wrong and what to change. */
export async function generateImageToFile(
  request: GenerateImageRequest,
  options: GenerateImageOptions,
): Promise<GenerateImageOutcome> {
  const choice = resolveImageModel(request.tier, options.config)
  const outcome = await generate(request, choice, options).catch(
    (cause): FailedImage => ({ ok: false, text: errorMessage(cause) }),
  )
  // The note is added to success and failure alike, so the model learns of an unknown tier even
  // when the request went wrong.
  return choice.note ? { ...outcome, text: `${outcome.text}\n（${choice.note}）` } : outcome
}

/** Each step throws its own finished sentence. */
async function generate(
  request: GenerateImageRequest,
  choice: ImageTierChoice,
  options: GenerateImageOptions,
): Promise<GeneratedImage> {
  const prompt = request.prompt.trim()
  if (!prompt) throw new Error('出图失败：prompt 不能为空，请把要画的内容（或改图要求）写进 prompt。')
  // References come before the request, so an unreadable file costs no call to the relay.
  const loaded = await loadImageReferences(normalizeReferences(request.reference))
  if (!loaded.ok) throw new Error(loaded.message)

  const body = await askRelay(choice.model, buildGenerateContentBody(prompt, loaded.references), options)
  const answer = decodeImageResponseText(body, relaySecretsRedactor(options.config))
  if (!answer.ok) throw new Error(answer.message)
  // `Buffer.from` does not throw on odd base64. A text of nothing but `=` passes the decoder's
  // alphabet check and gives 0 bytes here.
  const data = Buffer.from(answer.base64, 'base64')
  if (data.length === 0) throw new Error('出图失败：inlineData.data 解码后是 0 字节。')
  const mediaType = imageMediaTypeOf(data)
  if (!mediaType)
    throw new Error(`出图失败：返回的 ${data.length} 字节不是 PNG/JPEG/WebP/GIF 图片（签名不匹配）。`)

  const edited = loaded.paths.length > 0
  const name = generatedImageFilename(options.now ?? new Date(), mediaType, edited)
  // The name may be taken already, so the returned path can end in `-2` or higher, and the result
  // must use it rather than `name`.
  const path = await saveUnderFreeName(resolve(options.cwd.trim() ? options.cwd : '.', name), data)
  const image = {
    ok: true,
    filename: basename(path),
    path,
    bytes: data.length,
    sha256: sha256(data),
    mediaType,
    edited,
    data,
  } as const
  return { ...image, text: resultText(image, choice, loaded.paths, answer.declaredMediaType) }
}

/**
 * Resolves to the body of a successful answer. Every other ending throws: an unusable address, a
 * request or body that breaks off, or a status outside 200 to 299.
 */
async function askRelay(
  model: string,
  body: GenerateContentBody,
  { config, signal, fetchImpl = fetch }: GenerateImageOptions,
): Promise<string> {
  const redact = relaySecretsRedactor(config)
  const quote = (text: string) => maskSecrets(redact(text))
  // Interruptions get a fixed sentence that explains them; any other cause is quoted after
  // redaction.
  const reason = (cause: unknown) =>
    interruption(cause, signal, config.timeoutMs) ?? quote(errorMessage(cause))

  let url: string
  try {
    url = generateContentEndpoint(config.endpoint, model)
  } catch (cause) {
    throw new Error(`出图失败：${redact(errorMessage(cause))}`)
  }
  const patience = await platformPatience()
  // One signal spans the redirects, the wait for headers and the reading of the body, so together
  // they share a single `timeoutMs`.
  const deadline = AbortSignal.timeout(config.timeoutMs)
  const response = await fetchWithinOrigin(fetchImpl, url, {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'x-goog-api-key': config.apiKey },
    body: JSON.stringify(body),
    signal: signal ? AbortSignal.any([deadline, signal]) : deadline,
    ...patience,
  }).catch((cause) => {
    throw new Error(`出图失败：请求 ${quote(url)} 未完成（${reason(cause)}）。`)
  })
  // The headers have arrived by now, but the body can still stall or be cancelled, so it needs a
  // handler of its own.
  const text = await response.text().catch((cause) => {
    throw new Error(`出图失败：HTTP ${response.status} 的响应体读取失败（${reason(cause)}）。`)
  })
  if (response.ok) return text
  throw new Error(
    `出图失败：中转返回 HTTP ${response.status} ${redact(response.statusText)}（${cutRelayText(redact(text)) || '无响应体'}）。`,
  )
}

/** By itself `fetch` gives up after 300 s without a header, or without a further part of the body. */
async function platformPatience(): Promise<{ dispatcher: Dispatcher }> {
  // The global dispatcher is looked up for each request and wrapped, not replaced, so whatever it
  // is set up to do still applies. The two zeros come after the spread to override its limits and
  // switch them off, which leaves the abort signal to end a long wait.
  const { getGlobalDispatcher } = await import('undici')
  const dispatcher = getGlobalDispatcher().compose(
    (dispatch) => (options, handler) => dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler),
  )
  return { dispatcher }
}

/**
 * Returns undefined for a failure that is neither a cancellation nor a timeout, so that the caller
 * quotes the cause instead. The caller's signal is tested before the TimeoutError, because a
 * caller may itself cancel through `AbortSignal.timeout`, and its error has the same name as the
 * deadline's.
 */
function interruption(
  cause: unknown,
  caller: AbortSignal | undefined,
  timeoutMs: number,
): string | undefined {
  const kind = cause instanceof Error ? cause.name : undefined
  // A request fails with whatever reason its caller gave for cancelling, which need not be an abort error.
  if (kind === 'AbortError' || (caller?.aborted && cause === caller.reason))
    return '请求被取消（会话中止或工具调用超时）'
  if (kind === 'TimeoutError')
    return `请求超过 ${timeoutMs}ms 未返回（出图较慢，可加大 timeoutMs 或环境变量 TOVU_GENERATE_IMAGE_TIMEOUT_MS）`
  return undefined
}

function resultText(
  { filename, path, bytes, mediaType, sha256, edited }: Omit<GeneratedImage, 'text'>,
  { model, tier, overridden }: ImageTierChoice,
  references: readonly string[],
  declared: string | undefined,
): string {
  // A relay that declares no type is not a mismatch.
  const mismatch = declared !== undefined && declared !== mediaType
  // The closing line repeats the path because the model has to pass it as `reference` to keep the
  // same subject in its next call.
  return [
    `${edited ? '已按参考图改图并写入文件' : '已生成图片并写入文件'}：${filename}`,
    `绝对路径：${path}`,
    `大小：${bytes} 字节，${mediaType}，sha256: ${sha256}`,
    `模型：${model}（${IMAGE_TIER_LABELS[tier]}${overridden ? '，由显式配置指定' : ''}）`,
    ...(edited ? [`参考图：${references.join('、')}`] : []),
    ...(mismatch
      ? ['', `（响应声明 MIME 是 ${declared}，字节签名判定为 ${mediaType}：已按字节签名落盘。）`]
      : []),
    edited
      ? `要继续改这张图（再换一次背景/风格），把这次结果的路径放进 reference（例如 reference: ["${path}"]）再调用 generate_image。`
      : `要沿用这张图里的**同一主体**（只改背景/风格/颜色/构图里的其它部分），下一次调用 generate_image 必须把这张图的路径放进 reference（例如 reference: ["${path}"]），否则会变成凭空重画、主体就变了。`,
  ].join('\n')
}
