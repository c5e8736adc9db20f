import { EventEmitter } from 'node:events'
import type { HostPort } from '../src/host/channel/rpc.ts'

/** Two connected ends that, like a process's channel, carry only JSON and deliver it later. */
export function portPair(): [HostPort, HostPort] {
  const wires = new EventEmitter()
  const end = (from: string, to: string): HostPort => ({
    send(message) {
      const text = JSON.stringify(message)
      queueMicrotask(() => wires.emit(to, JSON.parse(text)))
    },
    listen(receive) {
      wires.on(from, receive)
      return () => void wires.off(from, receive)
    },
  })
  return [end('a', 'b'), end('b', 'a')]
}
