// The main window that outlives every user's generation, and the sign-in that runs in it.
import { setImmediate as nextTask } from 'node:timers/promises'
import { BrowserWindow, type BrowserWindowConstructorOptions, type Event, nativeImage } from 'electron'
import { DESKTOP_PRODUCT_NAME } from '../base/identity.ts'
import { packagePath } from '../base/package-paths.ts'
import type { DesktopLocale } from '../contracts/locale.ts'
import {
  type DesktopLoginCredentials,
  desktopLoginWindowCopy,
  USER_LOGIN_EVENTS,
  USER_LOGIN_SCHEME,
} from '../contracts/user-login.ts'
import { WINDOW_BACKGROUND } from '../contracts/window-materials.ts'
import { isAbortedLoad } from '../local-windows/aborted-load.ts'
import { listen, refuse } from '../local-windows/listen.ts'
import { dispatchPageEvent, onceReadyToShow } from '../local-windows/local-window.ts'
import { SANDBOXED_PAGE } from '../local-windows/page-security.ts'
import { revealApplication } from '../local-windows/reveal.ts'
import type { DesktopLoginSession } from './erp-login.ts'
import { parseUserLoginAction } from './login-action.ts'
import {
  LOGIN_DOCUMENT,
  loginDocumentQuery,
  readLoginLogoDataUrl,
  userLoginLogoPath,
} from './shell-documents.ts'

const DEFAULT_WINDOW_WIDTH = 1120
const DEFAULT_WINDOW_HEIGHT = 720
const MIN_WINDOW_WIDTH = 640
const MIN_WINDOW_HEIGHT = 480

/** For a form that keeps dying. After that it is loaded again whenever the user turns to the window. */
const MAX_AUTOMATIC_RELOADS = 3

const PLATFORM_OPTIONS: Partial<Record<NodeJS.Platform, BrowserWindowConstructorOptions>> = {
  darwin: { titleBarStyle: 'hiddenInset' },
  // The frame stays, and with it rounded corners, snapping, edge resizing and the shadow.
  win32: { title: DESKTOP_PRODUCT_NAME, titleBarStyle: 'hidden', autoHideMenuBar: false },
}

export interface MainLoginSurfaceOptions {
  readonly locale: DesktopLocale
  /** Fails with a message that is meant for the user. */
  login(credentials: DesktopLoginCredentials): Promise<DesktopLoginSession>
}

export function createResidentLoginWindow(platform: NodeJS.Platform = process.platform): BrowserWindow {
  const icon = nativeImage.createFromPath(
    packagePath('build', platform === 'darwin' ? 'app-icon-mac.png' : 'app-icon.png'),
  )
  const window = new BrowserWindow({
    title: '',
    useContentSize: true,
    width: DEFAULT_WINDOW_WIDTH,
    height: DEFAULT_WINDOW_HEIGHT,
    minWidth: MIN_WINDOW_WIDTH,
    minHeight: MIN_WINDOW_HEIGHT,
    show: false,
    autoHideMenuBar: true,
    backgroundColor: WINDOW_BACKGROUND,
    ...(!icon.isEmpty() && { icon }),
    ...PLATFORM_OPTIONS[platform],
    webPreferences: { ...SANDBOXED_PAGE },
  })
  const { webContents } = window
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }))
  // A user's page has their token in its address: going back to it would let the next user into their home.
  webContents.on('did-finish-load', () => webContents.navigationHistory.clear())
  window.on('page-title-updated', refuse)
  return window
}

/** The first successful sign-in, or nothing when the window is closed. Fails only if the page does not load. */
export async function runMainLoginSurface(
  window: BrowserWindow,
  options: MainLoginSurfaceOptions,
): Promise<DesktopLoginSession | undefined> {
  const logo = await readLoginLogoDataUrl(userLoginLogoPath())
  if (window.isDestroyed()) return undefined

  const { webContents } = window
  const outcome = Promise.withResolvers<DesktopLoginSession | undefined>()
  const query = loginDocumentQuery(options.locale, DESKTOP_PRODUCT_NAME, logo, false)
  let deaths = 0
  function loadForm(): void {
    if (window.isDestroyed()) return
    const deathsBefore = deaths
    window.loadFile(LOGIN_DOCUMENT, { query }).catch(async (cause: unknown) => {
      // The end of the page's process breaks the load off. Its event, which may come later still, loads it again.
      await nextTask()
      if (deaths > deathsBefore) return
      if (window.isDestroyed() || webContents.isDestroyed()) outcome.resolve(undefined)
      // An abort is the closing of the window, or a navigation of the last user's page, which is overruled below.
      else if (!isAbortedLoad(cause) && !webContents.isCrashed()) outcome.reject(cause)
    })
  }
  /** A navigation of the last user's page displaces the form's load, and no load can begin inside its event. */
  function overruleOutgoingPage(event: Event): void {
    if (!webContents.getURL().startsWith('http')) return
    event.preventDefault()
    setImmediate(loadForm)
  }
  const stopListening = [
    serveSubmissions(window, options, outcome.resolve),
    listen(webContents, {
      'will-navigate': overruleOutgoingPage,
      'render-process-gone': () => ++deaths <= MAX_AUTOMATIC_RELOADS && setImmediate(loadForm),
    }),
    listen(window, {
      focus: () => webContents.isCrashed() && loadForm(),
      closed: () => outcome.resolve(undefined),
    }),
    onceReadyToShow(window, () => window.isVisible() || revealApplication(window)),
  ]
  loadForm()
  try {
    return await outcome.promise
  } finally {
    if (!window.isDestroyed()) for (const stop of stopListening) stop()
  }
}

/** Runs one sign-in at a time, and keeps the page informed. */
function serveSubmissions(
  window: BrowserWindow,
  { locale, login }: MainLoginSurfaceOptions,
  onSignedIn: (session: DesktopLoginSession) => void,
): () => void {
  let busy = false
  const intercept = async (event: Event<{ url: string }>) => {
    // Also a malformed one: it holds the password, and would be handed to the system.
    if (event.url.toLowerCase().startsWith(USER_LOGIN_SCHEME)) event.preventDefault()
    const action = parseUserLoginAction(event.url)
    if (!action || busy) return
    busy = true
    // Not awaited: a page that dies now would never answer.
    dispatchLoginEvent(window, 'progress')
    try {
      onSignedIn(await login({ username: action.username, password: action.password }))
    } catch (cause) {
      busy = false
      const message = (cause instanceof Error && cause.message) || desktopLoginWindowCopy(locale).failed
      dispatchLoginEvent(window, 'error', message)
    }
  }
  return listen(window.webContents, {
    'will-navigate': intercept,
    'will-redirect': intercept,
    // A form that had to be loaded again meanwhile.
    'did-finish-load': () => busy && dispatchLoginEvent(window, 'progress'),
  })
}

function dispatchLoginEvent(window: BrowserWindow, kind: keyof typeof USER_LOGIN_EVENTS, detail?: string) {
  return dispatchPageEvent(window, USER_LOGIN_EVENTS[kind], detail, true)
}
