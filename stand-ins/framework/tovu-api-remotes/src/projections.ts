/*
 * Derives what a client shows of a session, a list row and a transcript, from its events. Both are
 * computed anew on each call and leave the session as it is.
 */
import { type Session, type SessionEvent, textOf } from '@tarnel-ai/tovu-session'
import type { SessionRow, TranscriptItem } from './wire.ts'

const TITLE_LENGTH = 60

export function sessionRow({ header, events, restoredEvents }: Session, defaultCwd: string): SessionRow {
  const firstMessage = events.find((event) => event.type === 'user/message')?.data.content ?? []
  // Spreading the title splits it by code point, so the cut at 60 cannot halve a surrogate pair. A
  // session without a user message gets an empty title.
  return {
    id: header.id,
    title: [...textOf(firstMessage).trim()].slice(0, TITLE_LENGTH).join(''),
    cwd: header.cwd ?? defaultCwd,
    blank: events.length === 0,
    // A stored turn without an end was cut off with an earlier Host.
    running: events.length > restoredEvents && events.at(-1)?.type !== 'turn/end',
    projectionValues: { agentPreset: header.agentPreset },
  }
}

export function transcriptOf(events: readonly SessionEvent[]): TranscriptItem[] {
  const items: TranscriptItem[] = []
  // Shares its objects with `items`: setting `block` on a result settles the call where it already
  // stands in the transcript.
  const calls = new Map<string, TranscriptItem & { type: 'tool' }>()
  for (const { type, data } of events) {
    if (type === 'user/message' || type === 'assistant/message') {
      const text = textOf(data.content)
      if (text) items.push({ type: type === 'user/message' ? 'user' : 'assistant', text })
    } else if (type === 'tool/call') {
      const call = {
        type: 'tool' as const,
        summary: data.view?.title ?? data.arguments,
        block: { name: data.name },
      }
      calls.set(data.callId, call)
      items.push(call)
    } else if (type === 'tool/result') {
      const call = calls.get(data.callId)
      // A result without a preceding call of that id is dropped.
      if (call) call.block = { kind: 'result', name: data.name, content: data.content, isError: data.isError }
    } else if (type === 'turn/end' && data.reason.kind !== 'completed') {
      items.push({ type: 'failure', text: data.reason.message ?? data.reason.kind })
    }
  }
  return items
}
