import { once } from 'node:events'
import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type * as ElectronApi from 'electron'
import { onTestFinished, type TestContext } from 'vitest'
import { WebSocketServer } from 'ws'
import { temporaryFolder } from '../../../desktop/testing/files.ts'
import { requireProgram } from '../../../desktop/testing/programs.ts'
import { type ShellOptions, startShell } from '../src/control/client.ts'

export const FIXTURE = join(import.meta.dirname, 'fixtures', 'app')
export const PATIENTLY = { timeout: 30_000 }

export type FixtureApp = Awaited<ReturnType<typeof startFixture>>

/** The fixture application, ready, in a home of its own unless `env` names one. */
export async function startFixture(context: TestContext, options: ShellOptions = {}) {
  requireProgram('chromium', context)
  const home = options.env?.HOME ?? temporaryFolder()
  const shell = await startShell({
    main: join(FIXTURE, 'main.js'),
    ...options,
    env: { HOME: home, ...options.env },
  })
  onTestFinished(() => shell.stop())

  /** Runs the function in the main process. It travels as text, so it can use only its arguments. */
  const main = <Args extends unknown[]>(
    run: (electron: typeof ElectronApi, ...args: Args) => unknown,
    ...args: Args
  ) => shell.evalMain(`await electron.app.whenReady(); return (${run})(electron, ...${JSON.stringify(args)})`)
  return { shell, home, main, lines: () => shell.output().trim().split('\n') }
}

/** Opens a window on the address, or on the fixture's page, and prints its events. */
export function openWindow(
  { main }: FixtureApp,
  url?: string,
  options: Electron.BrowserWindowConstructorOptions = {},
) {
  return main(
    async ({ BrowserWindow }, url, options) => {
      const window = new BrowserWindow(options)
      const contents = window.webContents
      contents.on('did-finish-load', () => console.log('did-finish-load'))
      contents.on('did-fail-load', (_event, code, name, _url, isMain) =>
        console.log('did-fail-load', code, name, isMain),
      )
      contents.on('render-process-gone', (_event, { reason }) => console.log('render-process-gone', reason))
      window.on('closed', () => console.log('closed'))
      await (url ? window.loadURL(url) : window.loadFile('page.html', { query: { state: 'a b&c' } }))
    },
    url ?? '',
    options,
  )
}

/** A site on loopback that also accepts WebSockets, and remembers every request but the icon's. */
export async function startSite(handle: RequestListener = () => {}) {
  const requests: IncomingMessage[] = []
  const server = createServer((request, response) => {
    if (request.url !== '/favicon.ico') requests.push(request)
    response.setHeader('content-type', request.url?.endsWith('.js') ? 'text/javascript' : 'text/html')
    handle(request, response)
    if (!response.writableEnded) response.end('<!-- page -->')
  })
  new WebSocketServer({ server }).on('connection', (socket, request) => {
    requests.push(request)
    socket.on('error', () => {}).on('message', (data) => socket.send(`echo ${data}`))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => server.close().closeAllConnections())
  return { origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, requests }
}
