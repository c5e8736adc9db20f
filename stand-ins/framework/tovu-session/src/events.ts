/*
 * Defines what a session's log is made of: message content, tool calls and their results, the
 * reason a turn ended, and the payload of each event type. The event unions are derived from the
 * payload map, so a key added there becomes an event type without further edits. Apart from one
 * helper that extracts text, everything here exists at compile time only.
 */
import type { ImageAttachmentRef } from '@tarnel-ai/tovu-attachment'

export type ContentPart =
  | { readonly type: 'text'; readonly text: string }
  | { readonly type: 'image'; readonly attachment: ImageAttachmentRef }

export interface ToolCall {
  readonly callId: string
  readonly name: string
  /** JSON text, as the model wrote it. */
  readonly arguments: string
}

/** How a running call is shown. */
export interface ToolCallCard {
  readonly card: 'generic'
  readonly kind?: string
  readonly title: string
  readonly rawInput?: unknown
}

export interface ToolResult {
  readonly content: readonly ContentPart[]
  readonly isError: boolean
  readonly meta?: unknown
}

export interface TurnEndReason {
  readonly kind: 'completed' | 'error' | 'max-tokens' | 'aborted' | 'blocked' | 'interrupted'
  readonly message?: string
}

export interface SessionEventData {
  'turn/start': { readonly turn: number }
  'user/message': {
    readonly source: { readonly kind: 'user' | 'plugin' }
    readonly content: readonly ContentPart[]
  }
  'assistant/message': {
    readonly provider: string
    readonly model: string
    readonly content: readonly ContentPart[]
    readonly toolCalls: readonly ToolCall[]
  }
  'tool/call': ToolCall & { readonly view?: ToolCallCard }
  'tool/result': ToolResult & { readonly callId: string; readonly name: string }
  'turn/end': { readonly turn: number; readonly reason: TurnEndReason }
}

/** What happened, before the session has numbered it. */
export type SessionEventInput = {
  /**
   * Indexing the mapped type by its own keys gives a union with one member per event type, so a
   * check of `type` narrows `data`: after `'turn/start'` it is `{ turn }`.
   */
  [Type in keyof SessionEventData]: { readonly type: Type; readonly data: SessionEventData[Type] }
}[keyof SessionEventData]

export type SessionEvent = SessionEventInput & { readonly seq: number; readonly time: number }

export function textOf(content: readonly ContentPart[]): string {
  // An image gives an empty array, which `flatMap` drops: text `a`, an image and text `b` become
  // `a\nb`, with no blank line between.
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n')
}
