/** Method name to its parameters and result. Each package adds the methods that its Host half handles. */
// biome-ignore lint/suspicious/noEmptyInterface: filled in by the packages that handle calls
export interface RemoteMethods {}

export type RemoteMethod = keyof RemoteMethods
export type RemoteParams<Method extends RemoteMethod> = RemoteMethods[Method]['params']
export type RemoteValue<Method extends RemoteMethod> = RemoteMethods[Method]['result']
export type RemoteResult<Value> = { ok: true; value: Value } | { ok: false; error: { message: string } }

export const CALL_PREFIX = '/api/call'
/** Server-sent events, each naming a method whose result has changed. */
export const CHANGES_PATH = '/api/events.sse'
