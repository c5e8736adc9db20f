// The native runtime on the shell stand-in, facing a Host that only serves a page and notes what it is sent.
import type { RequestListener } from 'node:http'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { startShell } from 'stand-in-shell/client'
import { onTestFinished, type TestContext } from 'vitest'
import { temporaryFolder } from './files.ts'
import { serve } from './http.ts'
import { requireProgram } from './programs.ts'

/** `accessHeaders` holds, per path, the access header that came with the request, or `null`. */
export async function recordingServer(answer: RequestListener) {
  const accessHeaders: Record<string, unknown> = {}
  const { origin } = await serve((request, response) => {
    accessHeaders[request.url ?? ''] = request.headers['x-tovu-desktop-renderer'] ?? null
    answer(request, response)
  })
  return { origin, accessHeaders }
}

const hostPages: RequestListener = ({ url = '', headers }, response) => {
  const redirect = new URL(url, 'http://host').searchParams.get('redirect')
  if (url === '/?token=launch')
    response.writeHead(303, { location: '/', 'set-cookie': 'signed-in=1; HttpOnly' }).end()
  else if (!headers.cookie?.includes('signed-in=1')) response.writeHead(401).end()
  else if (redirect) response.writeHead(302, { location: redirect }).end()
  else
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end('<title>Page</title><div id="root">Product page</div>')
}

export async function startNativeShell(
  context: TestContext,
  env: NodeJS.ProcessEnv = {},
  mainScript = join(import.meta.dirname, 'fixtures', 'native-shell-main.js'),
) {
  requireProgram('chromium', context)
  const host = await recordingServer(hostPages)
  const shell = await startShell({
    main: mainScript,
    env: { HOME: temporaryFolder(), HOST_ORIGIN: host.origin, LANG: 'en_US.UTF-8', ...env },
  })
  onTestFinished(() => shell.stop())

  /** Runs in the main process, where the fixture's globals are in scope. */
  const main = (script: string) => shell.evalMain(`await electron.app.whenReady(); ${script}`)

  async function dialog() {
    const window = await shell.until(({ windows }) =>
      windows.find(({ url, visible }) => visible && url.includes('desktop-dialog.html')),
    )
    const page: Page = await shell.page(window)
    const closed = () => shell.until(({ windows }) => windows.every(({ id }) => id !== window.id))
    /** The window may be gone before the browser has acknowledged the input that closes it. */
    const end = (input: Promise<void>) => Promise.all([input.catch(() => {}), closed()])
    return {
      window,
      page,
      answer: (name: string) => end(page.getByRole('button', { name, exact: true }).click()),
      press: (key: string) => end(page.keyboard.press(key)),
    }
  }

  return { shell, host, main, dialog }
}
