/*
 * Wraps picture generation as a tool the model can call. A call runs `generateImageToFile` in the
 * session's folder, and a saved picture is then offered to the attachment store, if there is one,
 * so that the result can carry the image beside the text. The card's title is built separately,
 * from the raw arguments.
 */
import type { Context } from '@tarnel-ai/korvel'
import { AttachmentId } from '@tarnel-ai/tovu-attachment'
import { defineTool, type ValueOf } from '@tarnel-ai/tovu-tools'
import { errorMessage } from '../../contracts/errors.ts'
import { GENERATED_IMAGE_TOOL_NAME, IMAGE_MEDIA_TYPES } from '../../contracts/generated-image.ts'
import { isRecord } from '../../contracts/records.ts'
import {
  IMAGE_TIER_LABELS,
  IMAGE_TIER_NAMES,
  normalizeImageTier,
  type ResolvedImageToolConfig,
} from './config.ts'
import { GENERATE_IMAGE_DESCRIPTION } from './description.ts'
import { type GeneratedImage, generateImageToFile } from './generate.ts'

const MAX_TITLE_PROMPT_LENGTH = 60

/**
 * Apart from `prompt` all are optional, and the descriptions are written for the model that fills
 * them in.
 */
const PARAMETERS = {
  prompt: {
    type: 'string',
    required: true,
    description:
      '画面描述或改图要求：主体、风格、配色、构图；带 reference 时只写「要改什么」。商品图照上面「商用白底图 prompt 规范」写。',
  },
  tier: {
    type: 'string',
    enum: IMAGE_TIER_NAMES,
    description:
      '画质档：commercial（默认，商用档，商品图/白底主图/要结构准确）| standard（标准档，2 代，一般出图与改图）| fast（快速档，草图/灵感激荡）。省略即 commercial。',
  },
  reference: {
    type: 'array',
    items: { type: 'string' },
    description:
      '参考图：本地图片文件路径数组（PNG/JPEG/WebP），作为参考图一起发给模型做改图。只在「主体必须和已有图片一致」时传，其余情况别传。例如 ["/abs/path/generated-20260921-134501.png"]。',
  },
  size: { type: 'string', description: '已废弃的旧参数：原生接口没有尺寸入参，传了也会被忽略。' },
  quality: { type: 'string', description: '已废弃的旧参数：出图档位现在由 tier 决定，传了也会被忽略。' },
} as const

/**
 * Only `ok` and `text` are required, so a failed outcome fits as it is. No other properties are
 * allowed, which is why `attach` builds its result field by field instead of passing on the
 * generated image with its raw `data`.
 */
const OUTPUT = {
  type: 'object',
  additionalProperties: false,
  properties: {
    ok: { type: 'boolean', required: true },
    text: { type: 'string', required: true },
    path: { type: 'string' },
    filename: { type: 'string' },
    bytes: { type: 'integer' },
    sha256: { type: 'string' },
    image: {
      type: 'object',
      additionalProperties: false,
      properties: {
        attachmentId: { type: 'string', required: true },
        mediaType: { type: 'string', enum: IMAGE_MEDIA_TYPES, required: true },
        bytes: { type: 'integer', required: true },
        width: { type: 'integer', required: true },
        height: { type: 'integer', required: true },
        name: { type: 'string' },
      },
    },
  },
} as const

/**
 * An empty or blank folder counts as none, hence `||` rather than `??`.
 */
export function sessionWorkingDirectory(cwd: string | undefined): string {
  return cwd?.trim() || process.cwd()
}

export function createGenerateImageTool(ctx: Context, config: ResolvedImageToolConfig) {
  return defineTool({
    name: GENERATED_IMAGE_TOOL_NAME,
    description: GENERATE_IMAGE_DESCRIPTION,
    parameters: PARAMETERS,
    timeoutMs: config.timeoutMs,
    output: {
      schema: OUTPUT,
      // The text comes first, and the image follows only when the store took it. The schema knows
      // the id as a plain string, so it is turned back into an `AttachmentId` here.
      render: ({ text, image }) => [
        { type: 'text', text },
        ...(image
          ? [
              {
                type: 'image',
                attachment: { ...image, attachmentId: AttachmentId(image.attachmentId) },
              } as const,
            ]
          : []),
      ],
      // A failure has no path, and then the metadata stays empty.
      presentationMeta: ({ path }) => (path ? { path } : {}),
    },
    async execute(request, { session, signal }) {
      const outcome = await generateImageToFile(request, {
        config,
        signal,
        cwd: sessionWorkingDirectory(session?.header.cwd),
      })
      // A failure is returned, not thrown, so the model reads its sentence as an ordinary result.
      return outcome.ok ? attach(ctx, outcome) : outcome
    },
    /** Shows what the model sent, before anything has checked it. */
    presentCall(args: unknown) {
      // Arguments such as null or a bare string become an empty object, and each field is then
      // checked by itself, so one wrong type does not spoil the others.
      const given: Record<string, unknown> = isRecord(args) ? args : {}
      const prompt = typeof given.prompt === 'string' ? given.prompt : ''
      const tier = typeof given.tier === 'string' ? given.tier : undefined
      const action =
        Array.isArray(given.reference) && given.reference.length > 0 ? '按参考图改图' : '生成图片'
      // A prompt of 61 characters shows its first 60 and an ellipsis, while `rawInput` keeps it
      // whole.
      const shown =
        prompt.length > MAX_TITLE_PROMPT_LENGTH ? `${prompt.slice(0, MAX_TITLE_PROMPT_LENGTH)}…` : prompt
      return {
        card: 'generic',
        kind: 'other',
        rawInput: prompt,
        title: `${action}（${IMAGE_TIER_LABELS[normalizeImageTier(tier)]}）：${shown}`,
      }
    },
  })
}

/** The file is on disk by now, so a missing or failing store only keeps the model from seeing the picture. */
async function attach(ctx: Context, saved: GeneratedImage): Promise<ValueOf<typeof OUTPUT>> {
  const { text, path, filename, sha256 } = saved
  const result = { ok: true, text, path, filename, bytes: saved.bytes, sha256 }
  // Looked up at each call, because the plugin does not require this service and has to work
  // without it.
  const attachments = ctx.get('attachments')
  if (!attachments)
    return { ...result, text: `${text}\n（本组合没有挂载会话附件服务，图片只落盘、未作为图片附件回传。）` }
  try {
    const stored = await attachments.saveImage({
      data: saved.data,
      mediaType: saved.mediaType,
      name: filename,
    })
    // Size, type and dimensions are those the store reports. The fields are picked one by one to
    // fit the schema, and `name` is left out entirely when it is undefined.
    const { attachmentId, mediaType, bytes, width, height, name } = stored
    return {
      ...result,
      image: { attachmentId, mediaType, bytes, width, height, ...(name !== undefined && { name }) },
    }
  } catch (cause) {
    // `ok` stays true, as the picture was drawn and saved; only the text tells of the store's
    // error.
    return {
      ...result,
      text: `${text}\n（图片附件未能交给会话附件服务：${errorMessage(cause)}。文件已落盘。）`,
    }
  }
}
