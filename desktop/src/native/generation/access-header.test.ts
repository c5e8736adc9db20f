/*
 * Checks which requests carry the renderer's access header. Most tests call the policy as a plain
 * function: each case changes an entitled request, so the change alone decides the outcome. The
 * last test starts the native shell and makes the session's fetch fail, to see the sign-in repeat
 * itself.
 */
import { expect, test } from 'vitest'
import { startNativeShell } from '../../../testing/native-shell.ts'
import { accessHeaderPolicy, type OutgoingRequest } from './access-header.ts'

const ORIGIN = 'http://127.0.0.1:43120'
const HEADER = { name: 'x-tovu-desktop-renderer', value: 'secret' }
/**
 * A top frame with neither parent nor top, for which the policy takes the frame itself as the top.
 */
const own = { detached: false, origin: ORIGIN, parent: null, top: null }
const foreign = { ...own, origin: 'https://example.com' }

/**
 * Each row holds a title, the fields that differ from an entitled request of renderer 7, and
 * whether the header is due.
 */
const CASES: [string, Partial<OutgoingRequest>, boolean][] = [
  ["the page's own request", {}, true],
  ['its WebSocket', { url: 'ws://127.0.0.1:43120/socket' }, true],
  ['the page load itself', { resourceType: 'mainFrame', frame: null }, true],
  ['its own frame', { frame: { ...own, parent: own, top: own } }, true],
  ['another port', { url: 'http://127.0.0.1:43121/' }, false],
  ['a navigation elsewhere', { url: 'https://example.com/', resourceType: 'mainFrame' }, false],
  ['no address', { url: '::' }, false],
  ['another page', { webContentsId: 8 }, false],
  ['identifiers that disagree', { webContents: { id: 8 } }, false],
  ['no identifier', { webContentsId: undefined }, false],
  ['no frame', { frame: undefined }, false],
  ['a detached frame', { frame: { ...own, detached: true } }, false],
  ['a foreign frame in the page', { frame: { ...foreign, parent: own, top: own } }, false],
  ['our frame in a foreign page', { frame: { ...own, parent: foreign, top: foreign } }, false],
  ['a child frame without a top', { frame: { ...own, parent: own } }, false],
]

test.for(CASES)(
  'strips a forged header, and attaches the real one only where due: %s',
  ([, change, attached]) => {
    // The capitals check that stripping ignores case, since the policy is given the name in lower
    // case.
    const requestHeaders = { accept: '*/*', 'X-TOVU-DESKTOP-RENDERER': 'forged' }
    const request = {
      url: `${ORIGIN}/api`,
      resourceType: 'xhr',
      webContentsId: 7,
      frame: own,
      requestHeaders,
      ...change,
    }
    // Spreading false adds nothing, so a refused row expects accept alone.
    expect(accessHeaderPolicy(7, ORIGIN, HEADER)(request)).toEqual({
      accept: '*/*',
      ...(attached && { [HEADER.name]: 'secret' }),
    })
  },
)

test('refuses a renderer origin without a WebSocket twin', () => {
  // Thrown while the policy is being made, before it sees a request.
  expect(() => accessHeaderPolicy(7, 'ftp://127.0.0.1', HEADER)).toThrow(
    'unsupported renderer origin protocol ftp:',
  )
})

test('signs the session in again after a changing network took the request away', async (context) => {
  const { shell, main } = await startNativeShell(context)
  // The replaced fetch rejects calls 1 and 2 with the error that the sign-in retries on and passes
  // call 3 on, so a count of 3 means two retries and no needless fourth call.
  const fetches = await main(`
    const session = electron.session.fromPartition('persist:tovu-desktop-renderer')
    const { fetch } = session
    let fetches = 0
    session.fetch = (...request) =>
      ++fetches < 3 ? Promise.reject(new Error('net::ERR_NETWORK_CHANGED')) : fetch.apply(session, request)
    await mount()
    return fetches`)
  expect(fetches).toBe(3)
  expect(await shell.eval(await shell.window('marker=1'), 'root.textContent')).toBe('Product page')
})
