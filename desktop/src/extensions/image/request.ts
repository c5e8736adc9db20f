/*
 * Builds the address and the JSON body of a relay call. The address may be configured as a service
 * root or as a full endpoint, and one that cannot be used throws; the body puts the prompt first
 * and the references after it, in their given order.
 */
import { maskSecrets } from '../../base/mask-secrets.ts'
import type { ImageReference } from './references.ts'

export type GeminiPart = { text: string } | { inlineData: { mimeType: string; data: string } }

export interface GenerateContentBody {
  readonly contents: [{ role: 'user'; parts: GeminiPart[] }]
  readonly generationConfig: { responseModalities: ['IMAGE', 'TEXT'] }
}

export function generateContentEndpoint(root: string, modelName: string): string {
  const base = root.trim().replace(/\/+$/, '')
  const model = modelName.trim()
  if (!base) throw new Error('出图中转根为空，无法拼出出图端点')
  if (!model) throw new Error('出图模型名为空，无法拼出出图端点')
  if (base.endsWith('/images/generations') || base.endsWith('/v1beta/openai')) {
    throw new Error(
      `出图端点现在要写原生 generateContent 的服务根（…/v1beta），不要再写兼容层地址：${maskSecrets(base)}（出图已改走原生 models/<model>:generateContent，才能支持参考图改图与 2 代模型）`,
    )
  }
  // The chosen model replaces one named in the configured endpoint:
  // `…/v1beta/models/a:generateContent` with model `b` becomes
  // `…/v1beta/models/b:generateContent`. A plain root passes unchanged.
  const service = base.replace(/\/models\/[^/]+:generateContent$/, '')
  // Nothing was cut although the ending is there, so the model segment is missing, and appending
  // another would give a broken path.
  if (service === base && base.endsWith(':generateContent')) {
    throw new Error(`出图端点不像完整的 generateContent 端点（缺 /models/<model> 段）：${maskSecrets(base)}`)
  }
  return `${service}/models/${model}:generateContent`
}

export function buildGenerateContentBody(
  prompt: string,
  references: readonly ImageReference[] = [],
): GenerateContentBody {
  const images = references.map(({ mimeType, base64 }) => ({ inlineData: { mimeType, data: base64 } }))
  return {
    contents: [{ role: 'user', parts: [{ text: prompt }, ...images] }],
    generationConfig: { responseModalities: ['IMAGE', 'TEXT'] },
  }
}
