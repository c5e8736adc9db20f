// The adapter that serves the model routes written in the settings.
import type { Context } from '@tarnel-ai/korvel'
import { credentialRef } from '@tarnel-ai/tovu-credentials'
import type {} from '@tarnel-ai/tovu-settings'
import v from '@tarnel-ai/vettle'
import { requestCompletion } from './completions.ts'
import type { LlmAdapter } from './index.ts'

const Route = v.object({
  apiKeyEnv: v.string().optional(),
  displayName: v.string().optional(),
  api: v.string(),
  baseURL: v.string(),
  models: v.array(v.object({ id: v.string(), name: v.string().optional() })).default([]),
})

export const name = 'llm-pi-ai'
export const inject = ['llm', 'settings']

export function apply(ctx: Context): void {
  // The handle is kept, not the values: the adapter calls `settings.get()` for each listing and
  // each request, so edited routes count from the next call.
  const settings = ctx.settings.register(name, v.object({ providers: v.dict(Route) }))
  const adapter: LlmAdapter = {
    providers: () =>
      Object.entries(settings.get().providers).map(([id, { displayName = id, models }]) => ({
        id,
        displayName,
        models,
      })),
    async complete(provider, request) {
      const route = settings.get().providers[provider]
      // An unknown provider leaves `route` undefined and fails here too, so the lines below can
      // rely on a route.
      if (route?.api !== 'openai-completions')
        throw new Error(`the protocol of "${provider}" is not supported`)
      // A route without `apiKeyEnv` is called without an authorization header. One that names a
      // credential needs it to exist, and fails before any request is sent if it does not.
      const apiKey = route.apiKeyEnv === undefined ? undefined : await keyOf(ctx, route.apiKeyEnv)
      return await requestCompletion(route.baseURL, apiKey, request)
    },
  }
  ctx.effect(() => ctx.llm.register(adapter), 'model routes')
}

async function keyOf(ctx: Context, reference: string): Promise<string> {
  // `credentials` is not in `inject`, so the service is looked up on use. If it is absent, the
  // result is the same error as for a missing key.
  const key = await ctx.get('credentials')?.get(credentialRef(reference))
  if (key === undefined) throw new Error(`the credential ${reference} is missing`)
  return key
}
