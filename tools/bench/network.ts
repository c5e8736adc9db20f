// Each server runs in a process of its own, and all traffic is on loopback.

import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { Agent, get, type IncomingMessage } from 'node:http'
import { get as secureGet } from 'node:https'
import { DESKTOP_RENDERER_ACCESS_HEADER } from '../../desktop/src/contracts/network-access.ts'
import { createLanHttpsCertificate } from '../../desktop/src/host/lan/authority/certificate.ts'
import { createRendererToken } from '../../desktop/src/host/web/browser-access.ts'
import { testKeyProtector } from '../../desktop/testing/key-protector.ts'
import { compare, millisecondsOf } from './compare.ts'
import type { ServerOrder } from './server-process.ts'

/**
 * Shared among the connections: 20,000 over 8 makes 2,500 requests on each.
 */
const REQUESTS = 20_000
const CONNECTIONS = 8
const DOWNLOAD_MIB = 100

/** Only ever sent as a `host` header. */
const LAN_ADDRESS = '192.0.2.1'

/**
 * Lends `work` a function that starts servers, and ends all of them once `work` settles, whether
 * it succeeded or failed. Ports are therefore of use only inside `work`.
 */
async function withServers<T>(
  work: (serve: (order: ServerOrder) => Promise<number>) => Promise<T>,
): Promise<T> {
  const servers: ChildProcess[] = []
  async function serve(order: ServerOrder): Promise<number> {
    const server = fork(new URL('server-process.ts', import.meta.url))
    // Recorded before the wait, so that a server that never reports is ended too.
    servers.push(server)
    server.send(order)
    // The first message carries the port, and its arrival tells that requests may begin.
    return (await once(server, 'message'))[0]
  }
  try {
    return await work(serve)
  } finally {
    for (const server of servers) server.kill()
  }
}

/**
 * Waits for the whole body and discards it, so memory does not grow with the download. Any status
 * but 200 throws, which keeps quick refusals from being timed as answers.
 */
async function drain(request: NodeJS.EventEmitter): Promise<void> {
  const response: IncomingMessage = (await once(request, 'response'))[0]
  if (response.statusCode !== 200) throw new Error(`the server answered ${response.statusCode}`)
  await once(response.resume(), 'end')
}

export function gate() {
  const token = createRendererToken()
  const headers = { [DESKTOP_RENDERER_ACCESS_HEADER]: token }
  const requests = (port: number) => async () => {
    // New for each run, so every run opens its own connections and then reuses them. Each loop
    // waits for its answer before sending again, so no more than eight requests are under way at
    // once.
    const agent = new Agent({ keepAlive: true })
    async function connection(): Promise<void> {
      for (let sent = 0; sent < REQUESTS / CONNECTIONS; sent++)
        await drain(get({ host: '127.0.0.1', port, agent, headers }))
    }
    return millisecondsOf(() => Promise.all(Array.from({ length: CONNECTIONS }, connection))).finally(() =>
      agent.destroy(),
    )
  }
  // Both sides send the same header, and only the first server is given the token, so the
  // difference is the cost of the check.
  return withServers(async (serve) =>
    compare(9, requests(await serve({ kind: 'route', token })), requests(await serve({ kind: 'route' }))),
  )
}

export async function edge(folder: string) {
  const {
    key,
    cert,
    caCertificate: ca,
    caFingerprint,
  } = await createLanHttpsCertificate(folder, [LAN_ADDRESS], testKeyProtector)
  const download = (port: number) => () => {
    const headers = { host: `${LAN_ADDRESS}:${port}` }
    // The certificate names the LAN address, and the connection goes to loopback.
    const trust = { ca, checkServerIdentity: () => undefined }
    // Without a shared agent every download opens a new connection, so the TLS handshake is part
    // of the time.
    return millisecondsOf(() =>
      drain(secureGet({ host: '127.0.0.1', port, headers, agent: false, ...trust })),
    )
  }
  return withServers(async (serve) => {
    // Started first, because both servers in front of it need its port. They also share key and
    // certificate, so `edge` and `pipe` are compared over the same encryption and the same 100
    // MiB.
    const tls = { key, cert, targetPort: await serve({ kind: 'download', mebibytes: DOWNLOAD_MIB }) }
    const ingress = await serve({
      kind: 'edge',
      ...tls,
      caFingerprint,
      allowedAddresses: [LAN_ADDRESS],
      requestedPort: 0,
    })
    return compare(9, download(ingress), download(await serve({ kind: 'pipe', ...tls })))
  })
}
