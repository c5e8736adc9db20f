// Serves the UI kit that the Web client and every client plugin share one instance of.
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { outputPath } from '../../base/package-paths.ts'
import { DESKTOP_SHARED_BUNDLE_PREFIX as PREFIX } from '../../contracts/routes.ts'
import { answerBare, privateHeaders } from '../../plugin-kit/http/answers.ts'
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
  // Whole: Electron streams an archived file from a temporary copy, which the system sweeps away in time.
  const content = name && (await readFile(join(folder, name)).catch(() => undefined))
  if (!name || !content) return answerBare(response, 404, 'not found')

  const type = CONTENT_TYPES[extname(name)] ?? 'application/octet-stream'
  response.writeHead(200, { ...privateHeaders(type), 'content-length': content.length })
  response.end(request.method === 'HEAD' ? undefined : content)
}
