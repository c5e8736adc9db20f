import type { Context } from '@tarnel-ai/korvel'
import type { ContentPart, SessionHeader, ToolCallCard, ToolResult } from '@tarnel-ai/tovu-session'
import {
  type Properties,
  problemsOf,
  type RecordOf,
  toJsonSchema,
  type ValueOf,
  type ValueSchema,
} from './value-schema.ts'

export type { ContentPart, ToolCallCard, ToolResult } from '@tarnel-ai/tovu-session'
export type { Properties, RecordOf, ValueOf, ValueSchema } from './value-schema.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    tools: ToolRegistry
  }
}

export interface ToolRunContext {
  /** Fires when the session cancels the call or its time is up. */
  readonly signal: AbortSignal
  /** Absent outside an agent session. */
  readonly session?: { readonly header: SessionHeader }
}

export interface Tool<Args = unknown, Value = unknown> {
  readonly name: string
  readonly description: string
  readonly parameters: Properties
  readonly output: {
    readonly schema: ValueSchema
    render(value: Value): ContentPart[]
    presentationMeta?(value: Value): unknown
  }
  readonly timeoutMs?: number
  execute(args: Args, run: ToolRunContext): Value | Promise<Value>
  presentCall?(args: Args): ToolCallCard
}

/** Derives the types of the arguments and of the value from the two schemas. */
export function defineTool<const P extends Properties, const S extends ValueSchema>(
  tool: { parameters: P; output: { schema: S } } & NoInfer<Tool<RecordOf<P>, ValueOf<S>>>,
): Tool<RecordOf<P>, ValueOf<S>> {
  return tool
}

export class ToolRegistry {
  readonly #own = new Map<string, Tool>()
  readonly #below: ToolRegistry | undefined

  /** A layer offers the tools of the one below besides its own. */
  constructor(below?: ToolRegistry) {
    this.#below = below
  }

  register(tool: Tool): () => void {
    if (this.get(tool.name)) throw new Error(`tool "${tool.name}" has already been registered`)
    this.#own.set(tool.name, tool)
    return () => {
      if (this.#own.get(tool.name) === tool) this.#own.delete(tool.name)
    }
  }

  get(name: string): Tool | undefined {
    return this.#own.get(name) ?? this.#below?.get(name)
  }

  /** The tools as a model is told of them. */
  describe(): { name: string; description: string; parameters: object }[] {
    const own = [...this.#own.values()].map((tool) => ({
      name: tool.name,
      description: tool.description,
      parameters: toJsonSchema(argumentsSchema(tool)),
    }))
    return [...(this.#below?.describe() ?? []), ...own]
  }

  present(name: string, args: unknown): ToolCallCard | undefined {
    const tool = this.get(name)
    return tool && problemsOf(argumentsSchema(tool), args, '').length === 0
      ? tool.presentCall?.(args)
      : undefined
  }

  /** Never rejects: whatever goes wrong is a result that the model can read. */
  async execute(name: string, args: unknown, run: Partial<ToolRunContext> = {}): Promise<ToolResult> {
    try {
      const tool = this.get(name)
      if (!tool) throw new Error(`there is no tool "${name}"`)
      assertValid(argumentsSchema(tool), args, 'arguments')
      const budget = tool.timeoutMs === undefined ? undefined : AbortSignal.timeout(tool.timeoutMs)
      const signal = AbortSignal.any([run.signal, budget].filter((source) => source !== undefined))
      const value = await tool.execute(args, { ...run, signal })
      assertValid(tool.output.schema, value, 'output')
      return {
        content: tool.output.render(value),
        isError: false,
        meta: tool.output.presentationMeta?.(value),
      }
    } catch (cause) {
      return {
        content: [{ type: 'text', text: cause instanceof Error ? cause.message : String(cause) }],
        isError: true,
      }
    }
  }
}

function argumentsSchema(tool: Tool): ValueSchema {
  return { type: 'object', properties: tool.parameters }
}

function assertValid(schema: ValueSchema, value: unknown, what: string): void {
  const problems = problemsOf(schema, value, what)
  if (problems.length > 0) throw new Error(`invalid ${what}: ${problems.join('; ')}`)
}

export const name = 'tools'

export function apply(ctx: Context): void {
  ctx.provide('tools', new ToolRegistry())
}
