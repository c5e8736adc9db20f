/*
 * Turns window events into the behaviour of an app that outlives its window: a close hides it
 * unless the app is quitting, moves and resizes save its bounds, and focus clears the call for
 * attention. Hiding and revealing both go through WindowHider, which also has to hear when full
 * screen ends to keep its phase right. The constructor installs the listeners and dispose removes
 * them.
 */
import type { BrowserWindow } from 'electron'
import type { DesktopPlatform } from '../../contracts/presentation.ts'
import type { DesktopNotification } from '../../contracts/runtime.ts'
import { once } from '../../contracts/single-run.ts'
import { listen, refuse } from '../../local-windows/listen.ts'
import { revealApplication, showOnActivation } from '../../local-windows/reveal.ts'
import { showSystemNotification } from '../system-notification.ts'
import { Attention } from './attention.ts'
import type { BoundsKeeper } from './bounds-keeper.ts'
import { WindowHider } from './window-hider.ts'

export interface WindowBehaviourOptions {
  readonly platform: DesktopPlatform
  readonly bounds: BoundsKeeper
  /**
   * The constructor takes isQuitting and show off the options and uses them as bare functions, so
   * neither may rely on `this`.
   */
  isQuitting(): boolean
  /** The generation's own way to bring the window forward. */
  show(): void
}

/** How the product window behaves on the desktop: closing hides it, and it remembers its place and its news. */
export class WindowBehaviour {
  /** Once only, so that a late first paint never brings back a window that the user has put away. */
  readonly revealAtStartup = once(() => this.#options.show())
  readonly #window: BrowserWindow
  readonly #options: WindowBehaviourOptions
  readonly #attention: Attention
  readonly #hider: WindowHider
  readonly #stopListening: (() => void)[]

  constructor(window: BrowserWindow, options: WindowBehaviourOptions) {
    const { platform, bounds, isQuitting, show } = options
    this.#window = window
    // The initialiser of revealAtStartup runs before this assignment, so it reads the field only
    // when it is called.
    this.#options = options
    this.#attention = new Attention(window, platform)
    this.#hider = new WindowHider(window, platform)

    this.#stopListening = [
      showOnActivation(window, show, platform),
      listen(window, {
        close: (event) => {
          if (isQuitting()) return bounds.saveLast(window)
          // Saved before the hider acts, since on macOS that may first take the window out of full
          // screen.
          bounds.save(window)
          event.preventDefault()
          this.#hider.hide()
        },
        focus: () => this.#attention.clear(),
        move: () => bounds.saveSoon(window),
        resize: () => bounds.saveSoon(window),
        'leave-full-screen': () => this.#hider.leftFullScreen(),
        'page-title-updated': refuse,
        'ready-to-show': this.revealAtStartup,
      }),
    ]
  }

  reveal(): void {
    this.#attention.clear()
    revealApplication(this.#window, this.#options.platform)
    // Comes after the window is revealed, so that the hider can bring back the full screen it had
    // left in order to hide.
    this.#hider.shown()
  }

  notifyAttention(notification: DesktopNotification, { evenInFocus = false } = {}): void {
    // With the window in focus, nothing is raised and the notification appears only if evenInFocus
    // is set.
    const away = !this.#window.isFocused()
    if (away) this.#attention.raise()
    if (away || evenInFocus) showSystemNotification(notification, this.#options.show)
  }

  dispose(): void {
    this.#attention.clear()
    this.#options.bounds.saveLast(this.#window)
    for (const stop of this.#stopListening) stop()
  }
}
