// The bundle is its patch file. This module fills the one row that has no package of its own.
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/korvel-plugin-loader'
import v, { type Infer } from '@tarnel-ai/vettle'

export const name = 'plugin-package-inventory'
export const inject = ['loader']
export const Config = v.object({ enabled: v.boolean().default(true) })

export function apply(ctx: Context, config: Infer<typeof Config>): void {
  if (!config.enabled) return
  ctx.logger.debug('plugins:', [...ctx.loader.entries()].map((entry) => entry.options.name).join(', '))
}
