// The rules of one opening of the Assistant: when an action may run, what its failure shows, how it all ends.
import { attempt } from '../../contracts/attempt.ts'
import type {
  DesktopStartupRecoveryAction,
  DesktopStartupRecoveryViewModel,
} from '../../contracts/recovery.ts'
import { type DesktopRecoveryCopy, desktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import type { DesktopDialogOptions } from '../../local-windows/dialog/dialog-state.ts'
import { RedrawnPage } from '../../local-windows/redrawn-page.ts'
import type { DesktopStartupRecoveryWindowOptions, RecoveryWindowResult } from '../capabilities.ts'
import { DiagnosticArchive } from './archive.ts'
import {
  CONFIRM_BUTTON,
  failureDialog,
  type RecoveryConfirmations,
  recoveryConfirmations,
} from './dialogs.ts'
import { type AssistantState, recoveryViewModel } from './view-model.ts'

/** All that the Assistant needs of the desktop. */
export interface AssistantSurface {
  load(model: DesktopStartupRecoveryViewModel): Promise<void>
  /** Modal to the Assistant. Completes with the chosen button. */
  showDialog(dialog: DesktopDialogOptions): Promise<number>
  chooseFolder(title: string, startIn: string): Promise<string | undefined>
  showInFolder(path: string): void
  openPath(path: string): Promise<string>
}

/** `unchanged` spares the page a reload, which would lose what the user has typed or selected there. */
export type ActionOutcome = 'unchanged' | undefined

export class AssistantSession {
  readonly options: DesktopStartupRecoveryWindowOptions
  readonly surface: AssistantSurface
  readonly copy: DesktopRecoveryCopy
  readonly confirmations: RecoveryConfirmations
  readonly archive: DiagnosticArchive
  readonly state: AssistantState = { busy: false, restartReady: false, activeTab: 'quick' }
  readonly #page: RedrawnPage
  readonly #ending = new AbortController()
  readonly #result = Promise.withResolvers<RecoveryWindowResult>()
  #quitting = false
  #asking = false

  constructor(options: DesktopStartupRecoveryWindowOptions, surface: AssistantSurface) {
    this.options = options
    this.surface = surface
    this.copy = desktopRecoveryCopy(options.locale)
    this.confirmations = recoveryConfirmations(options.locale)
    this.#page = new RedrawnPage({
      isOpen: () => !this.signal.aborted,
      load: (notice) => surface.load(recoveryViewModel(options, this.state, this.archive.state, notice)),
    })
    this.archive = new DiagnosticArchive(
      () => options.exportDiagnostics(this.signal),
      ({ status }) => {
        if (status === 'failed') this.#warn(this.copy.diagnostics, this.copy.diagnosticsFailed)
        void this.#renderIfPossible()
      },
    )
  }

  /** Cancels what is still running when the Assistant ends. */
  get signal(): AbortSignal {
    return this.#ending.signal
  }

  get #idle(): boolean {
    return !this.state.busy && !this.#quitting && !this.signal.aborted
  }

  /** Fails only when the page cannot be shown for the first time. */
  async run(): Promise<RecoveryWindowResult> {
    await this.refreshSnapshot()
    this.refreshProfiles()
    await this.#page.render()
    if (!this.signal.aborted) void this.archive.save()
    return this.#result.promise
  }

  /** Runs the action unless the Assistant is occupied, then shows what came of it. Never fails. */
  async handle(
    action: DesktopStartupRecoveryAction['action'],
    perform: () => Promise<unknown>,
  ): Promise<void> {
    if (!this.#idle) return
    try {
      if ((await perform()) === 'unchanged') return
    } catch (cause) {
      const dialog = failureDialog(this.copy, action, cause)
      if (dialog && !this.signal.aborted)
        await this.ask(() => this.surface.showDialog(dialog)).catch(() => {})
      this.#warn(this.copy.title, this.copy.actionFailed)
    }
    await this.#renderIfPossible()
  }

  /** Opens nothing over an open dialog: the second half of a double click arrives before that covers the page. */
  async ask<T>(open: () => Promise<T>): Promise<T | undefined> {
    if (this.#asking) return undefined
    this.#asking = true
    try {
      return await open()
    } finally {
      this.#asking = false
    }
  }

  /** A yes no longer counts once another operation, or the exit, has begun behind the dialog. */
  async confirm(dialog: DesktopDialogOptions): Promise<boolean> {
    const answer = this.#idle ? await this.ask(() => this.surface.showDialog(dialog)) : undefined
    return answer === CONFIRM_BUTTON && this.#idle
  }

  /** Whether the operation ran. */
  async runConfirmed(dialog: DesktopDialogOptions, operation: () => void | Promise<void>): Promise<boolean> {
    if (!(await this.confirm(dialog))) return false
    await this.whileBusy(operation)
    return true
  }

  /** Meanwhile every action is ignored and the window refuses to close. */
  async whileBusy(operation: () => void | Promise<void>): Promise<void> {
    this.state.busy = true
    try {
      await this.#page.render()
      this.signal.throwIfAborted()
      await operation()
    } finally {
      this.state.busy = false
    }
  }

  /** Announces a change that the next start will use. */
  succeed(title: string, body: string): void {
    this.#page.notice = { tone: 'success', title, body }
    this.state.restartReady = true
  }

  async refreshSnapshot(): Promise<void> {
    this.state.snapshot = await this.options.controller?.snapshot().catch(() => this.state.snapshot)
  }

  refreshProfiles(): void {
    this.state.profiles = attempt(() => this.options.profileActions?.list())
  }

  /** Waits for the archive. Nothing may start meanwhile, since the exit would cut it off halfway. */
  async quit(): Promise<void> {
    this.#quitting = true
    await this.archive.save()
    this.end('quit')
  }

  /** Only the first result counts. */
  end(result: RecoveryWindowResult): void {
    this.#ending.abort(new DOMException('Recovery window closed.', 'AbortError'))
    this.#result.resolve(result)
  }

  #warn(title: string, body: string): void {
    this.#page.notice = { tone: 'error', title, body }
  }

  #renderIfPossible(): Promise<void> {
    return this.#page.render().catch(() => {})
  }
}
