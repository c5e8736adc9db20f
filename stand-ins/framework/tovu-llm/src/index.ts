/*
 * Passes a model request to the registered adapter that lists the wanted provider. Adapters enter
 * through `register` and leave through the function it returns. Listing and completing both ask
 * the adapters at the time of the call, so no provider list is stored here that could go stale.
 */
import { type Context, Service } from '@tarnel-ai/korvel'
import type { SessionEvent, ToolCall } from '@tarnel-ai/tovu-session'

declare module '@tarnel-ai/korvel' {
  interface Services {
    llm: Llm
  }
}

export interface LlmProviderInfo {
  readonly id: string
  readonly displayName: string
  readonly models: readonly { readonly id: string; readonly name?: string }[]
}

export interface LlmRequest {
  readonly model: string
  readonly system: string
  readonly history: readonly SessionEvent[]
  readonly tools: readonly { name: string; description: string; parameters: object }[]
  readonly signal: AbortSignal
}

export interface LlmAnswer {
  readonly text: string
  readonly toolCalls: readonly ToolCall[]
  /** The model ran into its token limit. */
  readonly isCutShort: boolean
}

export interface LlmAdapter {
  /** Asked afresh each time, so an adapter's routes may change while the Host runs. */
  providers(): LlmProviderInfo[]
  complete(provider: string, request: LlmRequest): Promise<LlmAnswer>
}

export default class Llm extends Service {
  /**
   * The set keeps the order of registration. Registering the same object twice leaves one entry,
   * which either remover takes out.
   */
  readonly #adapters = new Set<LlmAdapter>()

  constructor(ctx: Context) {
    super(ctx, 'llm')
  }

  register(adapter: LlmAdapter): () => void {
    this.#adapters.add(adapter)
    return () => void this.#adapters.delete(adapter)
  }

  listProviders(): LlmProviderInfo[] {
    return [...this.#adapters].flatMap((adapter) => adapter.providers())
  }

  async complete(provider: string, request: LlmRequest): Promise<LlmAnswer> {
    // The earliest registered adapter wins when two list the same id, although `listProviders`
    // then shows both.
    const adapter = [...this.#adapters].find((each) => each.providers().some(({ id }) => id === provider))
    if (!adapter) throw new Error(`no adapter serves the model route "${provider}"`)
    return await adapter.complete(provider, request)
  }
}
