import type { Context } from '@tarnel-ai/korvel'
import v, { type Infer } from '@tarnel-ai/vettle'
import { personaSections, SystemPrompt } from './sections.ts'

export { type PromptSection, SystemPrompt } from './sections.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    systemPrompt: SystemPrompt
  }
}

export const name = 'system-prompt'
export const Config = v.object({
  personaPrefix: v.string().default(''),
  personaSuffix: v.string().default(''),
})

export function apply(ctx: Context, config: Infer<typeof Config>): void {
  const prompt = new SystemPrompt()
  for (const section of personaSections(config.personaPrefix, config.personaSuffix)) prompt.section(section)
  ctx.provide('systemPrompt', prompt)
}
