/** The script world, invisible to the page, in which the stand-in and the bridge script run. */
export const WORLD = 'stand-in'
/** Globals of that world: the way to the main process, and the way back. */
export const BINDING = 'standInSend'
export const RECEIVER = 'standInReceive'

export type PageMessage =
  | { type: 'navigation'; url: string }
  | { type: 'title'; title: string }
  | { type: 'preferred-size'; size: Electron.Size }
  | { type: 'focus'; focused: boolean }
  | { type: 'send'; channel: string; args: unknown[] }
  | { type: 'invoke'; id: string; channel: string; args: unknown[] }

export type MainMessage =
  | { type: 'event'; channel: string; args: unknown[] }
  | { type: 'result'; id: string; value?: unknown; error?: string }

export type Send = (message: PageMessage) => void
