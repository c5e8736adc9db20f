import type {} from '@tarnel-ai/tovu-client-connection/wire'

export interface SessionRow {
  id: string
  /** The start of the first message; empty while the session is blank. */
  title: string
  cwd: string
  blank: boolean
  running: boolean
  projectionValues?: { agentPreset?: unknown }
}

export type ContentPart = { type: 'text'; text: string } | { type: 'image'; attachment: ImageAttachmentRef }

export interface RunningToolCall {
  name: string
}

export interface SettledToolCall {
  kind: 'result'
  name: string
  content: readonly ContentPart[]
  isError: boolean
}

export type ToolCallBlock = RunningToolCall | SettledToolCall

export type TranscriptItem =
  | { type: 'user' | 'assistant' | 'failure'; text: string }
  | { type: 'tool'; summary: string; block: ToolCallBlock }

export interface ImageAttachmentRef {
  attachmentId: string
  mediaType: 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif'
  bytes: number
  width: number
  height: number
  name?: string
  originalDimensions?: { width: number; height: number }
}

export interface PresetRow {
  id: string
  name: string
  description: string
}

declare module '@tarnel-ai/tovu-client-connection/wire' {
  interface RemoteMethods {
    /** Newest first. */
    'sessions.list': { params: object; result: SessionRow[] }
    /** Gives the id of a blank session in the folder, or in the default workspace. */
    'sessions.start': { params: { cwd?: string }; result: string }
    'sessions.send': { params: { sessionId: string; text: string }; result: unknown }
    'sessions.transcript': { params: { sessionId: string }; result: TranscriptItem[] }
    /** Gives a data address, for an image of that session only. */
    'sessions.image': { params: { sessionId: string; attachmentId: string }; result: string }
    'agentPresets.list': { params: object; result: PresetRow[] }
    'agentPresets.select': { params: { sessionId: string; presetId: string }; result: string }
    'settings.values': { params: object; result: Record<string, unknown> }
    'settings.set': { params: { namespace: string; key: string; value?: unknown }; result: unknown }
  }
}
