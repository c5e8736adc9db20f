// The row by which an agent preset replaces the deployment's persona.
import type { Context } from '@tarnel-ai/korvel'
import v, { type Infer } from '@tarnel-ai/vettle'
import { personaSections } from './sections.ts'

export const name = 'persona'
export const inject = ['systemPrompt']
export const Config = v.object({ prefix: v.string().default(''), suffix: v.string().default('') })

export function apply(ctx: Context, config: Infer<typeof Config>): void {
  for (const section of personaSections(config.prefix, config.suffix)) {
    ctx.effect(() => ctx.systemPrompt.section(section), section.name)
  }
}
