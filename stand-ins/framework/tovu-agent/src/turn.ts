import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent-default-model'
import type {} from '@tarnel-ai/tovu-agent-presets'
import type {} from '@tarnel-ai/tovu-llm'
import type { Session, ToolCall, TurnEndReason } from '@tarnel-ai/tovu-session'
import type { ToolRegistry } from '@tarnel-ai/tovu-tools'

/** Stops a model that never stops calling tools. */
const MAX_STEPS = 25

/** Runs one turn. However it goes, it is recorded from `turn/start` to `turn/end`. */
export async function runTurn(
  ctx: Context,
  session: Session,
  text: string,
  signal: AbortSignal,
): Promise<TurnEndReason> {
  const turn = session.events.filter((event) => event.type === 'turn/start').length + 1
  session.append({ type: 'turn/start', data: { turn } })
  session.append({
    type: 'user/message',
    data: { source: { kind: 'user' }, content: [{ type: 'text', text }] },
  })
  const reason = await converse(ctx, session, signal).catch(
    (cause: unknown): TurnEndReason =>
      signal.aborted
        ? { kind: 'aborted' }
        : { kind: 'error', message: cause instanceof Error ? cause.message : String(cause) },
  )
  session.append({ type: 'turn/end', data: { turn, reason } })
  return reason
}

async function converse(ctx: Context, session: Session, signal: AbortSignal): Promise<TurnEndReason> {
  const selection = ctx.agentDefaultModel.current()
  if (!selection) throw new Error('no default model is selected')
  const { agentPreset } = session.header
  const presets = ctx.get('agentPresets')
  const { tools, systemPrompt } = presets && agentPreset ? await presets.contextOf(agentPreset) : ctx
  for (let step = 0; step < MAX_STEPS; step += 1) {
    const { text, toolCalls, isCutShort } = await ctx.llm.complete(selection.provider, {
      model: selection.model,
      system: systemPrompt.render(),
      history: session.events,
      tools: tools.describe(),
      signal,
    })
    session.append({
      type: 'assistant/message',
      data: { ...selection, content: text ? [{ type: 'text', text }] : [], toolCalls },
    })
    for (const call of toolCalls) await callTool(tools, session, call, signal)
    if (isCutShort) return { kind: 'max-tokens' }
    if (toolCalls.length === 0) return { kind: 'completed' }
  }
  throw new Error(`the model was still calling tools after ${MAX_STEPS} steps`)
}

async function callTool(
  tools: ToolRegistry,
  session: Session,
  call: ToolCall,
  signal: AbortSignal,
): Promise<void> {
  const { callId, name } = call
  const args = parseArguments(call.arguments)
  session.append({ type: 'tool/call', data: { ...call, view: tools.present(name, args) } })
  const result = await tools.execute(name, args, { signal, session })
  session.append({ type: 'tool/result', data: { callId, name, ...result } })
}

/** Text that is no JSON is passed on, for the registry to refuse. */
function parseArguments(text: string): unknown {
  try {
    return JSON.parse(text || '{}')
  } catch {
    return text
  }
}
