import { logFailure } from '../../base/error-log.ts'
import { maskSecrets } from '../../base/mask-secrets.ts'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import { ProfileCreateWindow } from '../../profiles/windows/create-window.ts'
import { DesktopProfileSelectionWindow } from '../../profiles/windows/selection-window.ts'
import { DesktopStartupRecoveryWindow } from '../../recovery/assistant-window.ts'
import type { DesktopStartupRecoveryWindowOptions } from '../../recovery/capabilities.ts'
import type { StartEnding } from './exit.ts'
import { exportDiagnostics, systemLocale } from './last-resort.ts'
import type { StartProgress } from './progress.ts'

type Offers = Pick<
  DesktopStartupRecoveryWindowOptions,
  'profileActions' | 'openTerminal' | 'configurationPaths' | 'dataActions' | 'controller'
> & { readonly enterSafeMode?: () => void }

/**
 * The windows that can help before a Host exists. Each stage offers what it has made possible, so the
 * further a start came, the more its Recovery Assistant can do.
 */
export class RecoveryDesk {
  readonly #progress: StartProgress
  readonly #logger: DesktopLogger
  readonly #safeModeActive: boolean
  /** How to bring each open window forward; the last one opened is on top. */
  readonly #open: (() => void)[] = []
  #offers: Offers = {}

  constructor(progress: StartProgress, logger: DesktopLogger, safeModeActive: boolean) {
    this.#progress = progress
    this.#logger = logger
    this.#safeModeActive = safeModeActive
  }

  offer(offers: Offers): void {
    this.#offers = { ...this.#offers, ...offers }
  }

  /** Only composition knows which file the profile really keeps its settings in. */
  correctSettingsDocument(settingsDocument: string): void {
    const paths = this.#offers.configurationPaths
    if (paths) this.offer({ configurationPaths: { ...paths, settingsDocument } })
  }

  prepareSafeMode(): void {
    if (!this.#offers.enterSafeMode) throw desktopError('Safe Mode is unavailable')
    this.#offers.enterSafeMode()
  }

  /** Whether there was a window to bring forward. */
  showPreHostSurface(): boolean {
    this.#open.at(-1)?.()
    return this.#open.length > 0
  }

  /** Completes when a name was accepted or the window was dismissed. */
  openStartupProfileCreator(create: (name: string) => void): Promise<void> {
    const done = Promise.withResolvers<void>()
    const window = new ProfileCreateWindow({
      locale: systemLocale(),
      onCancel: done.resolve,
      onSubmit(name) {
        create(name)
        done.resolve()
      },
    })
    window.open()
    return this.#whileOpen(() => window.open(), done.promise)
  }

  async openCompatibilityProfileSelector(): Promise<'restart' | 'cancel' | 'unavailable'> {
    const { profileActions } = this.#offers
    if (!profileActions) return 'unavailable'
    const window = new DesktopProfileSelectionWindow({ locale: systemLocale(), profileActions })
    const result = this.#whileOpen(() => window.show(), window.run())
    return (await result.catch(logFailure(this.#logger, 'failed to open Profile selector'))) ?? 'unavailable'
  }

  openOnRequest(): Promise<StartEnding> {
    return this.#openStartupRecoveryWindow('Recovery mode was requested from the Desktop restart menu.', {
      requested: true,
    })
  }

  /** Under a Host that may still be running, nothing may change the profile. */
  openAfterFailure(detail: string, hostStopped: boolean): Promise<StartEnding> {
    return this.#openStartupRecoveryWindow(detail, hostStopped ? {} : { controller: undefined })
  }

  async #openStartupRecoveryWindow(
    detail: string,
    overrides: Partial<DesktopStartupRecoveryWindowOptions>,
  ): Promise<StartEnding> {
    const window = new DesktopStartupRecoveryWindow({
      locale: systemLocale(),
      failureStage: this.#progress.stage,
      failureDetail: maskSecrets(detail),
      safeModeActive: this.#safeModeActive,
      exportDiagnostics,
      ...this.#offers,
      ...overrides,
    })
    const result = await this.#whileOpen(() => window.show(), window.run()).catch(
      logFailure(this.#logger, 'failed to open startup recovery window'),
    )
    this.#offers.controller?.dispose()
    return result === 'restart' || result === 'safe-mode' ? result : 'failed'
  }

  #whileOpen<T>(bringForward: () => void, result: Promise<T>): Promise<T> {
    this.#open.push(bringForward)
    return result.finally(() => this.#open.splice(this.#open.indexOf(bringForward), 1))
  }
}
