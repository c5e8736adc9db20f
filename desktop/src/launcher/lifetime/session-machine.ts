import { errorMessage } from '../../contracts/errors.ts'
import type { SwitchUserSession } from '../../contracts/runtime.ts'
import type { DesktopStartupGenerationLogger } from './startup-generation.ts'

/** `resigned`: a live Host's page owns the window. In the other phases a local page does. */
export type ShellSessionPhase = 'resigned' | 'draining' | 'login' | 'booting'

export interface ShellSessionSteps<Window> {
  readonly window: Window
  readonly logger: DesktopStartupGenerationLogger
  cancelBootMonitoring(): void
  drain(): Promise<void>
  boot(session: SwitchUserSession): Promise<void>
  showLogin?(window: Window): void
  showTransition?(window: Window): void
}

/** Replaces the signed-in user in the same process and window, without one user seeing the other's work. */
export class ShellSessionMachine<Window extends { isDestroyed(): boolean }> {
  readonly #steps: ShellSessionSteps<Window>
  #phase: ShellSessionPhase = 'resigned'
  #signedOut = false

  constructor(steps: ShellSessionSteps<Window>) {
    this.#steps = steps
  }

  get current(): ShellSessionPhase {
    return this.#phase
  }

  /**
   * Without a session this is a sign-out. A request during a switch is dropped, not queued, except that a
   * sign-out which the outgoing Host still accepts ends the switch on the sign-in page.
   */
  async switchUser(session?: SwitchUserSession): Promise<void> {
    if (!session) this.#signedOut = true
    if (this.#phase === 'draining' || this.#phase === 'booting') return
    const steps = this.#steps
    this.#log(session ? `started for ${session.userKey}` : 'started (sign-out)')

    this.#phase = 'draining'
    this.#signedOut = false
    if (!steps.window.isDestroyed()) steps.showTransition?.(steps.window)
    steps.cancelBootMonitoring()
    // The next start must neither inherit the token nor take the old home for an explicit one.
    delete process.env.TOVU_DESKTOP_LOGIN_TOKEN
    delete process.env.TOVU_HOME
    await steps.drain().catch((cause) => this.#log(`drain failed: ${errorMessage(cause)}`))

    if (!session || this.#signedOut) {
      this.#phase = 'login'
      steps.showLogin?.(steps.window)
      return
    }
    this.#phase = 'booting'
    await steps.boot(session).catch((cause) => this.#log(`boot failed: ${errorMessage(cause)}`))
    this.#phase = 'resigned'
  }

  #log(text: string): void {
    this.#steps.logger.error(`tovu-plugin-desktop: in-place user switch ${text}`)
  }
}
