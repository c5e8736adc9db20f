// Serves the UI kit that the Web client and every client plugin share one instance of.
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream'
import type { Context } from '@tarnel-ai/korvel'
import { outputPath } from '../../base/package-paths.ts'
import { DESKTOP_SHARED_BUNDLE_PREFIX as PREFIX } from '../../contracts/routes.ts'
import { answerBare, privateHeaders } from '../http/answers.ts'
import type {} from '../services.ts'

// A plain file name: no folder, no escape and no leading dot.
const ASSET_PATH = new RegExp(`^${PREFIX}/([\\w-][\\w.-]*)$`)

const CONTENT_TYPES: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
}

/** The page loads these before it has a session, so no connection check stands in front of them. */
export function applySharedVendorBundles(ctx: Context, folder = outputPath('shell-vendor')): void {
  ctx.effect(
    () =>
      ctx.webServer.register({
        kind: 'prefix',
        path: PREFIX,
        handler: (request, response) => serveAsset(request, response, folder),
      }),
    'tovu-plugin-desktop: shell-vendor asset route',
  )
  ctx.on('webserver/index-inject', (table) => {
    table.push(
      { kind: 'html', placement: 'head', html: `<link rel="stylesheet" href="${PREFIX}/vendor.css">` },
      { kind: 'script-src', placement: 'body', src: `${PREFIX}/vendor.js` },
    )
  })
}

async function serveAsset(request: IncomingMessage, response: ServerResponse, folder: string): Promise<void> {
  const name = ASSET_PATH.exec(URL.parse(request.url ?? '/', 'http://host.invalid')?.pathname ?? '')?.[1]
  const stats = name && (await stat(join(folder, name)).catch(() => undefined))
  if (!name || !stats) return answerBare(response, 404, 'not found')
  // The peer may have left meanwhile; `pipeline` would then throw, and leave the file open for good.
  if (response.destroyed) return

  const type = CONTENT_TYPES[extname(name)] ?? 'application/octet-stream'
  response.writeHead(200, { ...privateHeaders(type), 'content-length': stats.size })
  if (request.method === 'HEAD') response.end()
  // A read error destroys the response, so that the page never takes half a file for the whole.
  else pipeline(createReadStream(join(folder, name)), response, () => {})
}
