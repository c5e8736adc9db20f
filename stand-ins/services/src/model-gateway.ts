/*
 * Serves a chat completions endpoint whose replies come from a queue or, when that is empty, from
 * the conversation itself. A request is checked for route, key and shape in that order, then
 * recorded, answered with the oldest queued reply or an improvised one, and put into the wire
 * format. The queue and the record belong to one gateway, not to the module. An injected fault
 * takes effect before the handler is called, so it uses up no queued reply.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import v, { type Infer } from '@tarnel-ai/vettle'
import { type Answer, type LocalService, type ReceivedRequest, startLocalService } from './local-service.ts'

const ChatRequest = v.object({
  model: v.string(),
  messages: v.array(v.object({ role: v.string(), content: v.string().default('') })),
  tools: v.array(v.object({ function: v.object({ name: v.string() }) })).default([]),
})
export type ChatRequest = Infer<typeof ChatRequest>

export interface Reply {
  readonly text?: string
  readonly toolCall?: { readonly name: string; readonly arguments: unknown }
  /** Ends the answer as one that ran into the token limit. */
  readonly isCutShort?: boolean
}

export interface ModelGateway extends LocalService {
  /** The root of an `openai-completions` route. */
  readonly baseURL: string
  /** Made for this run. */
  readonly apiKey: string
  readonly model: string
  /** The completion requests that were accepted. */
  readonly chats: readonly ChatRequest[]
  /** Queues the next replies. When none is queued the gateway improvises. */
  script(...replies: Reply[]): void
}

const MODEL = 'scripted'
/**
 * The English words must stand alone, so "Draw a cat" matches and "drawing" does not. The Chinese
 * characters match anywhere in the text.
 */
const ASKS_FOR_PICTURE = /\b(draw|paint|image|picture|poster)\b|画|图/i
/**
 * The text must begin with this sentence. The group takes the rest of that line, as a dot stops at
 * a line break.
 */
const SAVED_PICTURE = /^已生成图片并写入文件：(.+)/

export async function startModelGateway(options: { port?: number } = {}): Promise<ModelGateway> {
  const apiKey = `sk-${randomBytes(18).toString('hex')}`
  const chats: ChatRequest[] = []
  const queued: Reply[] = []

  function complete(request: ReceivedRequest): Answer | undefined {
    if (request.method !== 'POST' || request.path !== '/v1/chat/completions') return undefined
    if (request.headers.authorization !== `Bearer ${apiKey}`) return refusal(401, 'invalid API key')
    let chat: ChatRequest
    try {
      // A body that is not JSON arrives here as undefined.
      chat = ChatRequest(request.json)
    } catch (cause) {
      return refusal(400, String(cause))
    }
    // Refused requests return before this point, so they neither enter the list nor consume a
    // scripted reply.
    chats.push(chat)
    return { json: toCompletion(chat.model, queued.shift() ?? improvise(chat)) }
  }

  const service = await startLocalService(complete, options)
  const script = (...replies: Reply[]) => void queued.push(...replies)
  return { ...service, baseURL: `${service.origin}/v1`, apiKey, model: MODEL, chats, script }
}

/** Draws when asked to, names the picture or passes on what a tool said, and otherwise repeats the question. */
function improvise({ messages, tools }: ChatRequest): Reply {
  // With no messages at all, role is undefined and both texts are empty, which leads to the last
  // reply.
  const { role, content = '' } = messages.at(-1) ?? {}
  const question = messages.findLast((message) => message.role === 'user')?.content ?? ''
  const isChinese = /\p{Script=Han}/u.test(question)
  // This has to come before the picture test: after a tool has run, the last question still asks
  // for a picture, and testing it first would call the tool again without end.
  if (role === 'tool') {
    const picture = SAVED_PICTURE.exec(content)?.[1]
    if (!picture) return { text: `${isChinese ? '工具返回：' : 'The tool reports: '}${content}` }
    return { text: isChinese ? `画好了，已保存为 ${picture}。` : `Here it is. I saved it as ${picture}.` }
  }
  if (ASKS_FOR_PICTURE.test(question) && tools.some((tool) => tool.function.name === 'generate_image')) {
    return { toolCall: { name: 'generate_image', arguments: { prompt: question } } }
  }
  return {
    text: isChinese
      ? `这里是本地的脚本模型。你说：“${question}”`
      : `This is the local scripted model. You said: “${question}”`,
  }
}

function toCompletion(model: string, { text, toolCall, isCutShort }: Reply): object {
  // The arguments travel as a string of JSON, such as {"prompt":"Draw a cat"}, not as a nested
  // object.
  const calls = toolCall && [
    {
      id: `call_${randomUUID()}`,
      type: 'function',
      function: { name: toolCall.name, arguments: JSON.stringify(toolCall.arguments) },
    },
  ]
  // JSON.stringify drops tool_calls when it is undefined, whereas a missing text is sent as null.
  const message = { role: 'assistant', content: text ?? null, tool_calls: calls }
  const ending = calls ? 'tool_calls' : 'stop'
  return {
    object: 'chat.completion',
    model,
    choices: [{ index: 0, message, finish_reason: isCutShort ? 'length' : ending }],
  }
}

function refusal(status: number, message: string): Answer {
  return { status, json: { error: { message } } }
}
