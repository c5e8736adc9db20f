import type { Context } from '@tarnel-ai/korvel'
import v from '@tarnel-ai/vettle'
import {
  defaultImageApiKey,
  defaultImageEndpoint,
  type ImageToolConfig,
  resolveImageToolConfig,
} from './config.ts'
import { createGenerateImageTool } from './tool.ts'

export const name = 'desktop-image-tool'

// Not `attachments`: the tool still draws and saves without that store.
export const inject = ['tools']

/** No constant defaults, which would hide the environment's overrides. */
export const Config = v.object({
  endpoint: v.string().default(defaultImageEndpoint(process.env)),
  apiKey: v.string().default(defaultImageApiKey(process.env)),
  model: v.string().optional(),
  tier: v.string().optional(),
  timeoutMs: v.number().optional(),
})

export function apply(ctx: Context, config: ImageToolConfig = {}): void {
  const tool = createGenerateImageTool(ctx, resolveImageToolConfig(config))
  ctx.effect(() => ctx.tools.register(tool), 'desktop-image-tool: tools')
}
