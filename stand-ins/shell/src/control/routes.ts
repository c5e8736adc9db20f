/*
 * Maps each method and path of the control socket to an action on the running application. A
 * handler finds its window, view or page from the untyped body, then acts on the API objects or
 * sends protocol commands to the page. The helpers check input and throw with a readable message.
 * The two evaluation routes catch failures themselves and return them as an answer, while the
 * others let them reach the caller of the table.
 */
import { runInThisContext } from 'node:vm'
import { queueAnswer } from '../api/dialog.ts'
import * as electron from '../api/index.ts'
import { records } from '../api/records.ts'
import { createEvent, emitAllowed } from '../api/surface.ts'
import type { WebContents } from '../api/web-contents.ts'
import type { Channel } from '../chromium/connection.ts'
import type { ChooserAnswer } from './protocol.ts'
import { shellState, shownContents } from './state.ts'

/**
 * Values come unchecked from the client, so handlers pass them through `text`, `texts` or `Number`
 * before use.
 */
export type Body = Record<string, unknown>

/** A route that returns nothing answers with an empty object. */
export const ROUTES: Record<string, (body: Body) => unknown> = {
  'GET /state': shellState,
  'POST /eval': (body) => outcome(() => contentsOf(body).page.evaluate(text(body.script), true)),
  'POST /eval-main': ({ script }) =>
    outcome(() => runInThisContext(`async (electron) => {\n${text(script)}\n}`)(electron)),
  'POST /tray': ({ path }) => {
    // The tray created last is used. An empty path clicks its icon, and a path with labels walks
    // its menu.
    const tray = records.trays.at(-1)
    if (!tray) throw new Error('There is no tray')
    if (texts(path).length > 0) clickEntry(tray.menu, texts(path))
    else tray.emit('click', createEvent())
  },
  'POST /menu': ({ path }) => clickEntry(records.menu, texts(path)),
  'POST /notification': ({ index }) => {
    // Negative positions count from the end, so -1 is the latest notification.
    const notification = records.notifications.at(Number(index))
    if (!notification) throw new Error(`There is no notification ${index}`)
    notification.emit('click', createEvent())
  },
  'POST /answer': (body) => queueAnswer(parseAnswer(body)),
  'POST /close': (body) => windowOf(body).close(),
  'POST /crash': (body) => contentsOf(body).page.crash(),
  'POST /focus': (body) => (body.window === undefined ? records.focused?.blur() : windowOf(body).focus()),
  'POST /activate': () => {
    const hasVisibleWindows = records.windows.some((window) => window.isVisible())
    electron.app.emit('activate', createEvent(), hasVisibleWindows)
  },
  'POST /key': pressKey,
  'POST /screenshot': async (body) => ({ png: (await channelOf(body).send('Page.captureScreenshot')).data }),
}

/**
 * Runs the callback inside the `try`, so an unknown window or a script that is not text also
 * becomes an error answer. A script that gives null answers with just that value, while undefined
 * carries the extra mark.
 */
async function outcome(run: () => unknown): Promise<object> {
  try {
    const value = await run()
    // JSON would drop the key, and the answer would be neither a value nor an error.
    return value === undefined ? { value: null, isUndefined: true } : { value }
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  }
}

function windowOf({ window }: Body): electron.BrowserWindow {
  const found = electron.BrowserWindow.fromId(Number(window))
  if (!found) throw new Error(`There is no window ${window}`)
  return found
}

function contentsOf(body: Body): WebContents {
  // Compared with undefined because view 0 is a valid position, the first child.
  if (body.view === undefined) return shownContents(windowOf(body))
  const view = windowOf(body).contentView.children[Number(body.view)]
  if (!view) throw new Error(`Window ${body.window} has no view ${body.view}`)
  return view.webContents
}

function channelOf(body: Body): Channel {
  const { target } = contentsOf(body).page
  // A page has no target before its first tab is ready or after losing one.
  if (!target) throw new Error(`Window ${body.window} has no page`)
  return target.channel
}

/**
 * Takes one label per level: for File, Open it finds File here and then looks for Open in its
 * submenu. A disabled entry anywhere on the way stops the walk, and an entry without a submenu
 * fails at the next label.
 */
function clickEntry(menu: electron.Menu | null | undefined, [label, ...rest]: string[]): void {
  const item = menu?.items.find((entry) => entry.visible && entry.shownLabel === label)
  if (!menu || !item) throw new Error(`There is no menu entry "${label}"`)
  if (!item.enabled) throw new Error(`The menu entry "${label}" is disabled`)
  if (rest.length > 0) {
    clickEntry(item.submenu, rest)
    return
  }
  if (item.submenu) throw new Error(`The menu entry "${label}" only opens a submenu`)
  if (item.type === 'radio') {
    // Checked states change before the click, so the entry's handler already sees the new choice.
    for (const other of menu.items) if (other.type === 'radio') other.checked = other === item
  }
  item.click()
}

/** The application sees the key first, and the page only if the application lets it pass. */
async function pressKey(body: Body): Promise<void> {
  const key = text(body.key)
  const [alt, control, meta, shift] = [body.alt, body.control, body.meta, body.shift].map(Boolean)
  // Each key held sets the bit of its position: alt 1, control 2, meta 4, shift 8. Control with
  // shift gives 2 + 8 = 10.
  const modifiers = [alt, control, meta, shift].reduce(
    (bits, held, index) => bits | (Number(held) << index),
    0,
  )
  // Only a single character without control or meta types text. "a" does, while "Enter" or control
  // with "a" is sent as a bare key.
  const typed = key.length === 1 && !control && !meta ? key : undefined
  // Both are looked up before the first event, because a handler may close the window and a later
  // lookup would throw.
  const channel = channelOf(body)
  const contents = contentsOf(body)
  for (const type of ['keyDown', 'keyUp'] as const) {
    // Press and release are offered separately, so a blocked press does not hold back the release.
    if (!emitAllowed(contents, 'before-input-event', { type, key, alt, control, meta, shift })) continue
    // The key may well close its own window.
    await channel.send('Input.dispatchKeyEvent', { type, key, modifiers, text: typed }).catch(() => {})
  }
}

function parseAnswer({ kind, paths, path, response }: Body): ChooserAnswer {
  if (kind === 'open') return { kind, paths: texts(paths) }
  if (kind === 'save') return { kind, path: text(path ?? '') }
  // The response must already be a number, as numeric text is not converted and ends in the error
  // below.
  if (kind === 'message' && typeof response === 'number') return { kind, response }
  throw new Error('Expected an answer of the kind open, save or message')
}

function text(value: unknown): string {
  if (typeof value !== 'string') throw new Error('Expected a text')
  return value
}

function texts(value: unknown): string[] {
  if (!Array.isArray(value)) throw new Error('Expected a list of texts')
  // A single entry that is not text fails the whole list.
  return value.map(text)
}
