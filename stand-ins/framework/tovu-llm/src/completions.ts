// The `openai-completions` protocol, without streaming and with text only.
import { type SessionEvent, textOf } from '@tarnel-ai/tovu-session'
import v from '@tarnel-ai/vettle'
import type { LlmAnswer, LlmRequest } from './index.ts'

const WireCall = v.object({ id: v.string(), function: v.object({ name: v.string(), arguments: v.string() }) })
/**
 * A reply that only calls tools may lack `content`, and one that only talks may lack `tool_calls`.
 * The defaults spare the code below both checks.
 */
const Completion = v.object({
  choices: v.array(
    v.object({
      finish_reason: v.string().optional(),
      message: v.object({ content: v.string().default(''), tool_calls: v.array(WireCall).default([]) }),
    }),
  ),
})

export async function requestCompletion(
  baseURL: string,
  apiKey: string | undefined,
  { model, system, history, tools, signal }: LlmRequest,
): Promise<LlmAnswer> {
  // Trailing slashes are cut first, so a base ending in `/v1//` gives `/v1/chat/completions`.
  const response = await fetch(`${baseURL.replace(/\/+$/, '')}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', ...(apiKey && { authorization: `Bearer ${apiKey}` }) },
    body: JSON.stringify({
      model,
      messages: [{ role: 'system', content: system }, ...history.flatMap(toMessages)],
      ...(tools.length > 0 && { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    }),
    signal,
  })
  // Parsing waits until after the status check, so an error page that is not JSON is reported by
  // its HTTP status.
  const body = await response.text()
  if (!response.ok) throw new Error(`the model gateway answered HTTP ${response.status}`)
  // Only the first choice is used. An empty list passes the schema, hence the check that follows.
  const [choice] = Completion(JSON.parse(body)).choices
  if (!choice) throw new Error('the model gateway gave no answer')
  return {
    text: choice.message.content,
    toolCalls: choice.message.tool_calls.map((call) => ({ callId: call.id, ...call.function })),
    isCutShort: choice.finish_reason === 'length',
  }
}

/**
 * Gives one message or none. `flatMap` in the caller drops the empty results, so events of other
 * types do not reach the model.
 */
function toMessages({ type, data }: SessionEvent): object[] {
  if (type === 'user/message') return [{ role: 'user', content: textOf(data.content) }]
  if (type === 'tool/result')
    return [{ role: 'tool', tool_call_id: data.callId, content: textOf(data.content) }]
  if (type !== 'assistant/message') return []
  // Reverses the mapping of the answer: `{ callId: 'a', name: 'f', arguments: '{}' }` becomes id
  // `a` with name and arguments under `function`.
  const calls = data.toolCalls.map(({ callId, ...call }) => ({
    id: callId,
    type: 'function',
    function: call,
  }))
  return [
    { role: 'assistant', content: textOf(data.content), ...(calls.length > 0 && { tool_calls: calls }) },
  ]
}
