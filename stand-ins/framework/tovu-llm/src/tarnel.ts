// The framework maker's own route. It is listed like the real one, but there is no service behind it.
import type { Context } from '@tarnel-ai/korvel'
import type { LlmAdapter } from './index.ts'

const ADAPTER: LlmAdapter = {
  providers: () => [{ id: 'tarnel', displayName: 'Tarnel', models: [{ id: 'tarnel-chat' }] }],
  complete: () => Promise.reject(new Error('the Tarnel model service is not available')),
}

export const name = 'llm-tarnel'
export const inject = ['llm']

export function apply(ctx: Context): void {
  ctx.effect(() => ctx.llm.register(ADAPTER), 'model route')
}
