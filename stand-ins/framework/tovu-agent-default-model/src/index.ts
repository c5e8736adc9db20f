import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-settings'
import v from '@tarnel-ai/vettle'

declare module '@tarnel-ai/korvel' {
  interface Services {
    agentDefaultModel: AgentDefaultModel
  }
}

export interface ModelSelection {
  readonly provider: string
  readonly model: string
}

export interface AgentDefaultModel {
  current(): ModelSelection | undefined
  saveSelection(selection: ModelSelection): Promise<void>
}

export const name = 'agent-default-model'
export const inject = ['settings']

export function apply(ctx: Context): void {
  const settings = ctx.settings.register(
    name,
    v.object({ provider: v.string().optional(), model: v.string().optional() }),
  )
  ctx.provide('agentDefaultModel', {
    current() {
      const { provider, model } = settings.get()
      return provider && model ? { provider, model } : undefined
    },
    saveSelection: ({ provider, model }) => settings.replace({ provider, model }),
  })
}
