import { expect, test } from 'vitest'
import { recordingServer, startNativeShell } from '../../../testing/native-shell.ts'

test('a page whose sign-in and document get lost at first is asked for again', async (context) => {
  const { shell, main } = await startNativeShell(context, { STAND_IN_PLATFORM: 'darwin' })
  const visits: (string | undefined)[] = []
  const { origin } = await recordingServer((request, response) => {
    const isFirst = !visits.includes(request.url)
    visits.push(request.url)
    if (request.url !== '/page') isFirst ? request.socket.destroy() : response.end()
    // Leaves the page without a document, and Electron without a failed load.
    else if (isFirst) response.writeHead(204).end()
    else response.writeHead(200, { 'content-type': 'text/html' }).end('<div id="root">Product page</div>')
  })
  await main(`await mount({ url: '${origin}/page', authenticationUrl: '${origin}/sign-in' })`)
  await shell.window('/page')
  expect(visits.filter((url) => url !== '/favicon.ico')).toEqual(['/sign-in', '/sign-in', '/page', '/page'])
})
