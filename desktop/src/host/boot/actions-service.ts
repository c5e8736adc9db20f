import { type Context, Service } from '@tarnel-ai/korvel'
import { desktopError } from '../../contracts/errors.ts'

/** What optional Host plugins may ask of the desktop. Neither operation takes a command or a path. */
export interface DesktopActions {
  /** Opens the terminal of the active profile. */
  openTerminal(): void
  /** Resolves once the request is made, not once the user has agreed. A generation makes one at most. */
  requestRestart(): Promise<void>
}

export interface DesktopActionsBootstrap {
  openTerminal(): void
  requestRestart(): void | Promise<void>
}

const DISPOSED = 'desktopActions service disposed'

export class DesktopActionsService extends Service implements DesktopActions {
  readonly #bootstrap: DesktopActionsBootstrap
  #disposed = false
  #restart: Promise<void> | undefined

  constructor(ctx: Context, bootstrap: DesktopActionsBootstrap) {
    super(ctx, 'desktopActions')
    this.#bootstrap = bootstrap
    ctx.effect(
      () => () => {
        this.#disposed = true
      },
      'tovu-plugin-desktop: desktop actions lifetime',
    )
  }

  openTerminal(): void {
    if (this.#disposed) throw desktopError(DISPOSED)
    this.#bootstrap.openTerminal()
  }

  requestRestart(): Promise<void> {
    if (this.#disposed) return Promise.reject(desktopError(DISPOSED))
    this.#restart ??= this.#request().catch((cause: unknown) => {
      this.#restart = undefined
      throw cause
    })
    return this.#restart
  }

  async #request(): Promise<void> {
    await this.#bootstrap.requestRestart()
  }
}
