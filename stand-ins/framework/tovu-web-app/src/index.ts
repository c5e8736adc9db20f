import { spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/korvel-plugin-loader'
import type {} from '@tarnel-ai/tovu-client-connection'
import {
  answer,
  answerText,
  type IndexInjection,
  requestUrl,
  type WebHandler,
} from '@tarnel-ai/tovu-host-webserver'
import type {} from '@tarnel-ai/tovu-system-prompt'
import { FRONTEND_ROOT } from '@tarnel-ai/tovu-web-frontend'
import v, { type Infer } from '@tarnel-ai/vettle'
import { type ClientPackage, clientGraph } from './client-graph.ts'

declare module '@tarnel-ai/korvel' {
  interface Services {
    webRuntime: { readonly trustedHosts: readonly string[] }
  }
}

export const name = 'web-runtime'
export const inject = ['loader', 'webServer', 'connection']

export const Config = v.object({
  openBrowser: v.boolean().default(false),
  printUrl: v.boolean().default(true),
  /** Tells the model where its answers are shown. */
  surfaceContext: v.boolean().default(true),
  trustedHosts: v.array(v.string()).default([]),
})

const SURFACE_SECTION = {
  name: 'web-surface',
  order: 100,
  text: 'The user reads your answers as plain text in a graphical chat window.',
}

const bundlePath = ({ id }: ClientPackage) => `/plugins/${id}/client.js`

function bootRows(graph: readonly ClientPackage[]): IndexInjection[] {
  const boot = JSON.stringify({ entries: graph.map(({ id }) => ({ id })) })
  return [
    { kind: 'script', placement: 'head', text: `window.__TOVU_BOOT__ = ${boot}` },
    ...graph.map((client) => ({ kind: 'script-src', placement: 'body', src: bundlePath(client) }) as const),
  ]
}

async function serveScript(response: ServerResponse, file: string | URL | undefined): Promise<void> {
  const script = file && (await readFile(file).catch(() => undefined))
  if (script) answer(response, 200, 'text/javascript; charset=utf-8', script)
  else answerText(response, 404, 'not found')
}

function openInBrowser(ctx: Context, url: string): void {
  const opener = { darwin: 'open', win32: 'explorer.exe' }[String(process.platform)] ?? 'xdg-open'
  spawn(opener, [url], { detached: true, stdio: 'ignore' })
    .on('error', (cause) => ctx.logger.warn('could not open a browser: %s', cause.message))
    .unref()
}

export function apply(ctx: Context, config: Infer<typeof Config>): void {
  const { loader, webServer, connection } = ctx
  const anchors = [loader.baseUrl ?? import.meta.url, import.meta.url]
  let graph: ClientPackage[] = []

  const index = connection.guard(async (_request, response) => {
    const page = await readFile(new URL('index.html', FRONTEND_ROOT), 'utf8')
    const pluginNames = [...loader.entries()].map((entry) => entry.options.name)
    graph = clientGraph(pluginNames, anchors)
    answer(response, 200, 'text/html; charset=utf-8', webServer.renderIndex(page, bootRows(graph)))
  })
  const fallback: WebHandler = (request, response) => {
    const path = requestUrl(request)?.pathname
    if (path === '/') return index(request, response)
    if (path === '/assets/shell.js') return serveScript(response, new URL('shell.js', FRONTEND_ROOT))
    return serveScript(response, graph.find((client) => bundlePath(client) === path)?.file)
  }
  ctx.effect(() => webServer.registerFallback(fallback))
  ctx.effect(() => connection.trustHosts(config.trustedHosts))
  ctx.provide('webRuntime', { trustedHosts: config.trustedHosts })
  if (config.surfaceContext) {
    ctx.inject(['systemPrompt'], (scope) => scope.effect(() => scope.systemPrompt.section(SURFACE_SECTION)))
  }

  const url = connection.authenticatedUrl(`http://${webServer.host}:${webServer.port}`)
  if (config.printUrl) console.log(`tovu web: ${url}`)
  if (config.openBrowser) openInBrowser(ctx, url)
}
