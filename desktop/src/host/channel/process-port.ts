import type { HostMessage, HostPort } from './rpc.ts'

/** What a child process and the current process have in common. */
interface MessageEndpoint {
  readonly connected: boolean
  send?(message: HostMessage, sent: (error: Error | null) => void): boolean
  on(event: 'message', listener: (message: unknown) => void): unknown
  off(event: 'message', listener: (message: unknown) => void): unknown
}

export function processPort(endpoint: MessageEndpoint): HostPort {
  return {
    send(message) {
      // Node reports a closed channel only later, and without a callback as a fatal `error` event.
      if (!endpoint.connected || !endpoint.send) throw new Error('Tovu Host channel closed')
      endpoint.send(message, () => {})
    },
    listen(receive) {
      endpoint.on('message', receive)
      return () => void endpoint.off('message', receive)
    },
  }
}
