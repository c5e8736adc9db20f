import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { recordingServer, startNativeShell } from '../../../testing/native-shell.ts'

test('a page whose sign-in and document get lost at first is asked for again, and one that was replaced is not', async (context) => {
  const { shell, main } = await startNativeShell(context)
  const visits: (string | undefined)[] = []
  const { origin } = await recordingServer((request, response) => {
    const isFirst = !visits.includes(request.url)
    visits.push(request.url)
    if (request.url !== '/page') response.end()
    // Leaves the page without a document, and Electron without a failed load.
    else if (isFirst) response.writeHead(204).end()
    else response.writeHead(200, { 'content-type': 'text/html' }).end('<div id="root">Product page</div>')
  })
  await main(`const { defaultSession } = electron.session
    defaultSession.fetch = async () => {
      delete defaultSession.fetch
      throw new Error('net::ERR_NETWORK_CHANGED')
    }
    await mount({ url: '${origin}/page', authenticationUrl: '${origin}/sign-in' })`)
  await shell.window('/page')
  // As the cover of a change of user, which arrives before the page's Host has ended.
  await main(`await BrowserWindow.getAllWindows()[0].loadURL('data:text/html,Cover')`)
  await delay(500)
  expect(visits.filter((url) => url !== '/favicon.ico')).toEqual(['/sign-in', '/page', '/page'])
})
