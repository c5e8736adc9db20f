/*
 * Runs a fixture application against local sites and checks what goes over the network. The sites
 * record or echo the requests they get, so header hooks, cookies and redirects are judged by what
 * arrived at the server as well as by what the application saw.
 */
import { expect, test } from 'vitest'
import { openWindow, PATIENTLY, startFixture, startSite } from '../../testing/fixture-app.ts'

const talk = (url: string) => `
  const socket = new WebSocket('${url.replace('http', 'ws')}')
  socket.onopen = () => socket.send('hello')
  globalThis.echo = new Promise((resolve) => { socket.onmessage = ({ data }) => resolve(data) })`

test('shows the header hook who asks, for every hop and for WebSocket upgrades', async (context) => {
  // This handler mentions `site` before it is declared. That works because it runs only on a
  // request, when both sites exist.
  const other = await startSite((request, response) => {
    if (request.url === '/frame')
      response.end(`<script>fetch('/from-frame'); ${talk(`${site.origin}/frame-socket`)}</script>`)
  })
  const site = await startSite((request, response) => {
    if (request.url === '/')
      response.end(`<script src="/app.js"></script><iframe src="${other.origin}/frame"></iframe>`)
    if (request.url === '/app.js') response.end(`${talk(`${site.origin}/socket`)}; new Worker('/worker.js')`)
    if (request.url === '/worker.js') response.end(talk(`${site.origin}/worker-socket`))
    if (request.url === '/away') response.writeHead(302, { location: `${other.origin}/landed` }).end()
  })
  const app = await startFixture(context)
  await app.main(({ session }, origin) => {
    session
      .fromPartition('page')
      .webRequest.onBeforeSendHeaders({ urls: ['<all_urls>'] }, (details, callback) => {
        const { url, resourceType, frame, webContentsId, requestHeaders } = details
        // The page sends this header itself, so its absence at the server proves that the hook can
        // remove headers too.
        delete requestHeaders['x-spoofed']
        // The two booleans say whether the asking frame, and then the top frame, belongs to
        // `site`. A fetch inside the foreign iframe therefore reads `false true`. Navigations are
        // marked without them.
        const place = resourceType.endsWith('Frame')
          ? ''
          : ` ${frame?.origin === origin} ${frame?.top?.origin === origin}`
        // `/landed` is left unmarked on purpose. If the mark set on `/away` were carried along the
        // redirect, it would show up there.
        if (!url.endsWith('/landed')) requestHeaders['x-seen'] = `${webContentsId} ${resourceType}${place}`
        callback({ requestHeaders })
      })
  }, site.origin)
  await openWindow(app, site.origin, { webPreferences: { partition: 'page' } })
  await app.shell.eval(
    1,
    `fetch('/api', { headers: { 'x-spoofed': '1' } }).then(() => fetch('/away', { mode: 'no-cors' }))`,
  )

  expect(await app.shell.eval(1, 'echo')).toBe('echo hello')
  const seen = () => [...site.requests, ...other.requests].map(({ url, headers }) => [url, headers['x-seen']])
  // The iframe and the worker load in their own time, so the requests are polled for. The type of
  // the worker's script is left open, and any single word passes.
  await expect
    .poll(() => Object.fromEntries(seen()), PATIENTLY)
    .toEqual({
      '/': '1 mainFrame',
      '/app.js': '1 script true true',
      '/worker.js': expect.stringMatching(/^1 \w+ true true$/),
      '/socket': '1 webSocket true true',
      '/worker-socket': '1 webSocket true true',
      '/api': '1 xhr true true',
      '/away': '1 xhr true true',
      '/landed': undefined,
      '/frame': '1 subFrame',
      '/from-frame': '1 xhr false true',
      '/frame-socket': '1 webSocket false true',
    })
  expect(site.requests.some(({ headers }) => headers['x-spoofed'])).toBe(false)

  // `null` removes the hook, so the next request must arrive unmarked.
  await app.main(({ session }) => session.fromPartition('page').webRequest.onBeforeSendHeaders(null))
  await app.shell.eval(1, `fetch('/after')`)
  expect(seen()).toContainEqual(['/after', undefined])
})

test("shares cookies between a partition's fetch and its pages, and with nobody else", async (context) => {
  const site = await startSite((request, response) => {
    // Only the first cookie may come back at `/who`: the second is bound to another path and the
    // third has already expired. The `=` inside the first one's value must survive parsing.
    const cookie = [
      'token=a=b; Path=/; HttpOnly; SameSite=Strict',
      'elsewhere=1; Path=/other',
      'old=1; Max-Age=0',
    ]
    // The cookies come with the redirect itself, so they must be stored before the next hop is
    // sent.
    if (request.url === '/login') response.writeHead(303, { location: '/who', 'set-cookie': cookie }).end()
    else response.end(request.headers.cookie ?? 'nobody')
  })
  const app = await startFixture(context)
  const fetchIn = (partition: string, path: string) =>
    app.main(
      async ({ session }, partition, url) => (await session.fromPartition(partition).fetch(url)).text(),
      partition,
      site.origin + path,
    )

  expect(await fetchIn('persist:one', '/login')).toBe('token=a=b')
  await openWindow(app, site.origin, { webPreferences: { partition: 'persist:one' } })
  // The page's request carried the cookie, so the body shows it, but `HttpOnly` hides it from
  // `document.cookie`.
  expect(await app.shell.eval(1, '[document.body.innerText, document.cookie]')).toEqual(['token=a=b', ''])
  // The opposite direction: a cookie written by the page must reach the partition's fetch.
  await app.shell.eval(1, 'cookieStore.set("page", "1")')
  expect(await fetchIn('persist:one', '/who')).toContain('page=1')
  expect(await fetchIn('two', '/who')).toBe('nobody')
  expect(await app.main(async ({ net }, url) => (await net.fetch(url)).text(), site.origin)).toBe('nobody')
})

test('reports a redirect without following it, which only net.request can do', async (context) => {
  const site = await startSite(({ url }, response) => {
    if (url === '/moved') response.writeHead(302, { location: '/target' }).end()
  })
  const { main } = await startFixture(context)
  // The first event settles the promise, so an error that follows a redirect no longer changes the
  // outcome.
  const outcomeOf = (path: string) =>
    main(
      ({ net }, url) =>
        new Promise((resolve) =>
          net
            .request({ url, redirect: 'manual' })
            .on('redirect', (status, _method, location) => resolve([status, location]))
            .on('response', ({ statusCode }) => resolve([statusCode]))
            .on('error', ({ message }) => resolve(message))
            .end(),
        ),
      site.origin + path,
    )

  expect(await outcomeOf('/moved')).toEqual([302, `${site.origin}/target`])
  expect(await outcomeOf('/plain')).toEqual([200])
  await expect(
    main(({ net }, url) => net.fetch(url, { redirect: 'manual' }), `${site.origin}/moved`),
  ).rejects.toThrow('not implement net.fetch')
  await expect(
    main(({ net }, url) => net.request({ url, redirect: 'manual' }).followRedirect(), site.origin),
  ).rejects.toThrow('not implement ClientRequest.followRedirect')
  // The redirect target is missing, and `/moved` appears once: the two refused calls never reached
  // the site.
  expect(site.requests.map(({ url }) => url)).toEqual(['/moved', '/plain'])
})
