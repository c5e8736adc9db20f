import { Agent, type ClientRequestArgs } from 'node:http'
import { Socket } from 'node:net'

/**
 * A server that refuses an upload early answers and closes, so the next write fails. That would destroy the
 * socket with the answer unread. Reading tells of a broken connection too, and only after what had arrived.
 */
class ReadToTheEndSocket extends Socket {
  override _write(chunk: unknown, encoding: BufferEncoding, done: () => void): void {
    super._write(chunk, encoding, () => done())
  }

  override _writev(chunks: { chunk: unknown; encoding: BufferEncoding }[], done: () => void): void {
    super._writev?.(chunks, () => done())
  }
}

/** Gives each relayed request a connection of its own. */
export const loopbackAgent = Object.assign(new Agent(), {
  createConnection: ({ host, port }: ClientRequestArgs) =>
    new ReadToTheEndSocket().setNoDelay().connect(Number(port), String(host)),
})
