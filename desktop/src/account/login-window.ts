// The main window that outlives every user's generation, and the sign-in that runs in it.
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
  const intercept = submissionListener(window, options, outcome.resolve)
  const query = loginDocumentQuery(options.locale, DESKTOP_PRODUCT_NAME, logo, false)
  function loadForm(): void {
    if (window.isDestroyed()) return
    window.loadFile(LOGIN_DOCUMENT, { query }).catch((cause: unknown) => {
      if (window.isDestroyed() || webContents.isDestroyed()) outcome.resolve(undefined)
      // An abort is the closing of the window, or a navigation of the last user's page, which is overruled below.
      else if (!isAbortedLoad(cause)) outcome.reject(cause)
    })
  }
  /** A navigation of the last user's page displaces the form's load, and no load can begin inside its event. */
  function overruleOutgoingPage(event: Event): void {
    if (!webContents.getURL().startsWith('http')) return
    event.preventDefault()
    setImmediate(loadForm)
  }
  const stopListening = [
    listen(webContents, { 'will-navigate': intercept, 'will-redirect': intercept }),
    listen(webContents, { 'will-navigate': overruleOutgoingPage }),
    listen(window, { closed: () => outcome.resolve(undefined) }),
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
function submissionListener(
  window: BrowserWindow,
  { locale, login }: MainLoginSurfaceOptions,
  onSignedIn: (session: DesktopLoginSession) => void,
): (event: Event<{ url: string }>) => Promise<void> {
  let busy = false
  return async (event) => {
    // Also a malformed one: it holds the password, and would be handed to the system.
    if (event.url.toLowerCase().startsWith(USER_LOGIN_SCHEME)) event.preventDefault()
    const action = parseUserLoginAction(event.url)
    if (!action || busy) return
    busy = true
    await dispatchLoginEvent(window, 'progress')
    try {
      onSignedIn(await login({ username: action.username, password: action.password }))
    } catch (cause) {
      busy = false
      const message = (cause instanceof Error && cause.message) || desktopLoginWindowCopy(locale).failed
      await dispatchLoginEvent(window, 'error', message)
    }
  }
}

function dispatchLoginEvent(window: BrowserWindow, kind: keyof typeof USER_LOGIN_EVENTS, detail?: string) {
  return dispatchPageEvent(window, USER_LOGIN_EVENTS[kind], detail, true)
}
