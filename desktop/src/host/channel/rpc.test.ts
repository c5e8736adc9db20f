/*
 * Runs two `HostRpc` ends against each other in one process and checks what a caller sees:
 * results, error texts, cancellation and closing. Both ends serve the same single method, so
 * either can play the caller. Where a call must stay open, the callee keeps its promise pending
 * and hands the test the abort signals it received. The last case replaces the peer by a handmade
 * port, to feed in raw messages and record the replies.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { portPair } from '../../../testing/port-pair.ts'
import { type HostMessage, HostRpc } from './rpc.ts'

interface Methods {
  work(input?: unknown): unknown
}

/**
 * Without a limit, undefined selects the default of the `HostRpc` constructor.
 */
function channel(timeoutMs?: number) {
  const [left, right] = portPair()
  return [
    new HostRpc<Methods, Methods>(left, timeoutMs),
    new HostRpc<Methods, Methods>(right, timeoutMs),
  ] as const
}

/**
 * The returned array is live: a signal is added when a call reaches the handler, so a test must
 * let the message arrive before it looks.
 */
function neverAnswering(callee: HostRpc<Methods, Methods>): AbortSignal[] {
  const signals: AbortSignal[] = []
  callee.handle('work', (_, signal) => new Promise(() => signals.push(signal)))
  return signals
}

afterEach(() => void vi.useRealTimers())

it('gives each call its own result, in any order and while calling back', async () => {
  const [caller, callee] = channel()
  const slow = Promise.withResolvers<string>()
  caller.handle('work', ([input]) => `back ${input}`)
  // For `fast` the callee calls its caller while still serving it, so the answer crosses three
  // more messages. `slow` stays open meanwhile, and results must be matched by id rather than by
  // order.
  callee.handle('work', ([input]) => (input === 'slow' ? slow.promise : callee.call('work', [input])))

  const first = caller.call('work', ['slow'])
  expect(await caller.call('work', ['fast'])).toBe('back fast')
  slow.resolve('late')
  expect(await first).toBe('late')
})

it('answers a missing handler, a failure and a result that cannot be sent with their texts', async () => {
  const [caller, callee] = channel()
  await expect(caller.call('work', [])).rejects.toThrow('Unknown Host operation: work')
  // A BigInt has no JSON form, so sending the result fails and the text of that failure is sent in
  // its place.
  callee.handle('work', ([input]) => (input === 'big' ? 1n : Promise.reject(input)))
  expect(() => callee.handle('work', () => {})).toThrow('Duplicate Host handler: work')

  await expect(caller.call('work', ['no error object'])).rejects.toEqual(new Error('no error object'))
  await expect(caller.call('work', ['big'])).rejects.toThrow('BigInt')
  // Here the argument itself cannot be sent, so the call rejects on the caller's side.
  await expect(caller.call('work', [1n])).rejects.toThrow('BigInt')
})

it('cancels the callee after its time awake or at an abort, and never times an interactive call out', async () => {
  vi.useFakeTimers()
  const [caller, callee] = channel(1000)
  const signals = neverAnswering(callee)
  const abort = new AbortController()
  const timed = caller.call('work', []).catch(String)
  const interactive = caller.call('work', [], { timeoutMs: 0, signal: abort.signal }).catch(String)

  // The computer sleeps: on waking, whatever has become due runs at once.
  await vi.advanceTimersToNextTimerAsync()
  // The first due timer alone must not cancel the call of 1000 ms, because time asleep does not
  // count.
  expect(signals.map((signal) => signal.aborted)).toEqual([false, false])
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(signals.map((signal) => signal.aborted)).toEqual([true, false])
  abort.abort()
  expect(await Promise.all([timed, interactive])).toEqual(
    Array(2).fill('Error: Tovu Host call cancelled or timed out'),
  )
  expect(signals[1]?.aborted).toBe(true)
  // A signal that is already aborted fails the call before anything is sent, hence the shorter
  // text.
  await expect(caller.call('work', [], { signal: abort.signal })).rejects.toEqual(
    new Error('Tovu Host call cancelled'),
  )
})

it('fails waiting calls with the reason of a close, and aborts those being served', async () => {
  const [caller, callee] = channel()
  const signals = neverAnswering(caller)
  neverAnswering(callee)
  // Puts the end that will close in both roles, since it now serves a call as well as waiting for
  // one.
  void callee.call('work', [], { timeoutMs: 0 })
  const waiting = caller.call('work', [])
  await vi.waitUntil(() => signals.length)

  caller.close('gone')
  await expect(waiting).rejects.toThrow('gone')
  await expect(caller.call('work', [])).rejects.toThrow('Tovu Host channel closed')
  expect(signals[0]?.aborted).toBe(true)
})

it('ignores malformed messages', async () => {
  const sent: HostMessage[] = []
  let receive = (_message: unknown) => {}
  const end = new HostRpc<Methods, Methods>({
    send: (message) => void sent.push(message),
    listen(listener) {
      receive = listener
      return () => {}
    },
  })
  end.handle('work', () => 'done')
  const call = { kind: 'call', id: 1, method: 'work', args: [] }
  // Each change spoils one field of a valid call, except the last, which makes a result that no
  // pending call is waiting for.
  const changes = [
    { id: 0 },
    { id: 1.5 },
    { id: '1' },
    { kind: 'other' },
    { args: null },
    { method: 1 },
    { kind: 'result' },
  ]
  for (const message of [
    null,
    'text',
    ...changes.map((change) => ({ ...call, ...change })),
    { ...call, id: 9 },
  ])
    receive(message)

  await vi.waitUntil(() => sent.length)
  // Only the untouched call with id 9 is answered, which also shows that the earlier messages did
  // no damage.
  expect(sent).toEqual([{ kind: 'result', id: 9, value: 'done' }])
})
