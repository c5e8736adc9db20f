import { app } from 'electron'
import { restoreInheritedEnvironment } from '../../base/inherited-environment.ts'
import {
  desktopDefaultRelaunchArguments,
  desktopRecoveryRelaunchArguments,
  desktopSafeModeRelaunchArguments,
} from '../lifetime/command-line.ts'
import {
  createDesktopExitCoordinator,
  createDesktopShutdown,
  type DesktopExitCoordinator,
  type DesktopShutdown,
} from '../lifetime/shutdown.ts'
import type { DesktopStartupGeneration } from '../lifetime/startup-generation.ts'

const RELAUNCH_ARGUMENTS = {
  restart: desktopDefaultRelaunchArguments,
  recovery: desktopRecoveryRelaunchArguments,
  'safe-mode': desktopSafeModeRelaunchArguments,
}

/** `quit` ends the process with 0 and `failed` with 1; the others relaunch it. */
export type StartEnding = keyof typeof RELAUNCH_ARGUMENTS | 'quit' | 'failed'

interface ExitSteps {
  prepareToQuit(): void
  prepareSafeMode(): void
}

/** Every way out of one start: quitting, restarting, or handing the process to the next user's start. */
export class StartExit {
  readonly #steps: ExitSteps
  readonly #coordinator: DesktopExitCoordinator
  readonly #shutdown: DesktopShutdown
  readonly #cleanups: (() => void)[] = []
  #restartRequested = false

  constructor(generation: DesktopStartupGeneration, steps: ExitSteps) {
    this.#steps = steps
    this.#coordinator = createDesktopExitCoordinator(
      {
        prepareToQuit: steps.prepareToQuit,
        relaunch: (args = desktopDefaultRelaunchArguments()) => app.relaunch({ args: [...args] }),
        exit: (code) => app.exit(code),
      },
      () => {
        restoreInheritedEnvironment()
        this.retire()
      },
    )
    this.#shutdown = createDesktopShutdown(() => generation.release(), this.finalExit)
  }

  get shuttingDown(): boolean {
    return this.#shutdown.requested
  }

  /** Cleanups run in reverse order, just before the exit or when a user switch retires this start. */
  onLeaving(cleanup: () => void): void {
    this.#cleanups.push(cleanup)
  }

  /** From now on this start answers nothing. */
  retire(): void {
    for (const cleanup of this.#cleanups.splice(0).reverse()) cleanup()
  }

  /** Exits without releasing the generation. */
  readonly finalExit = (code: number): void => this.#coordinator.finish(code)

  readonly requestQuit = (code: number): void => void this.#shutdown.request(code)

  /** For a source that may repeat itself or come late: a second request would force the exit. */
  readonly ensureQuit = (code: number): void => {
    if (!this.shuttingDown) this.requestQuit(code)
  }

  readonly endForGood = (): void => this.#coordinator.endForGood()

  /** For an installer, or the end of the user's session. Either may ask again. */
  readonly quitForGood = (): void => {
    this.endForGood()
    this.ensureQuit(0)
  }

  launchAfterwards(args: readonly string[]): void {
    this.#coordinator.launchAfterwards(args)
  }

  /** The first restart of a start decides how it is relaunched. */
  readonly restart = async (target?: 'recovery' | 'safe-mode'): Promise<void> => {
    if (this.#restartRequested) return
    if (target === 'safe-mode') this.#steps.prepareSafeMode()
    this.#restartRequested = true
    await this.end(target ?? 'restart')
  }

  end(ending: StartEnding): Promise<void> {
    if (ending !== 'quit' && ending !== 'failed')
      this.#coordinator.requestRelaunch(RELAUNCH_ARGUMENTS[ending]())
    return this.#shutdown.request(ending === 'failed' ? 1 : 0)
  }
}
