/*
 * Answers JSON over HTTP on a Unix socket. A start first probes the path and leaves it alone if
 * something accepts there; otherwise it clears a leftover socket and listens. A request is looked
 * up by its method and URL among the routes, and the result or error becomes the response body.
 */
import { once } from 'node:events'
import { lstatSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { ROUTES } from './routes.ts'

/** Listens on the socket, unless an instance that is still running does. */
export async function serveControl(path: string): Promise<void> {
  if (await isServed(path)) return
  // Listening on an existing path fails with EADDRINUSE. A file that is not a socket stays, and
  // listening then fails.
  if (lstatSync(path, { throwIfNoEntry: false })?.isSocket()) rmSync(path)

  const server = createServer(async (request, response) => {
    const [status, body] = await answer(request)
    response.writeHead(status, { 'content-type': 'application/json; charset=utf-8' }).end(body)
  })
  // Born private: changing the mode afterwards would leave a moment in which anyone could connect.
  const mask = process.umask(0o177)
  // The bind happens within this call, so the mask can be restored right after it: 0777 without
  // 0177 leaves mode 0600.
  server.listen(path)
  process.umask(mask)
  await once(server, 'listening')
  process.on('exit', () => server.close())
}

async function isServed(path: string): Promise<boolean> {
  const socket = connect(path)
  // `once` rejects on an error event, as when the path is missing or nobody listens, and that
  // counts as not served.
  const connected = await once(socket, 'connect').then(Boolean, () => false)
  socket.destroy()
  return connected
}

async function answer(request: IncomingMessage): Promise<[status: number, body: string]> {
  const route = ROUTES[`${request.method} ${request.url}`]
  if (!route) return [404, JSON.stringify({ error: 'There is no such route' })]
  try {
    const body: unknown = JSON.parse((await text(request)) || '{}')
    if (typeof body !== 'object' || body === null) throw new Error('Expected an object')
    return [200, JSON.stringify((await route({ ...body })) ?? {})]
  } catch (error) {
    return [400, JSON.stringify({ error: error instanceof Error ? error.message : String(error) })]
  }
}
