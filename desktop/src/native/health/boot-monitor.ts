/*
 * Watches the page's boot through a gate and deals with the outcome. Each verdict passes through
 * #handle before the caller of begin receives it: it sets bootedHealthy, logs a failure, tells the
 * listener and, if a failure is left to it, offers plugin recovery. A second begin throws while a
 * gate is held, and cancelForSwitch lets go of the gate.
 */
import type { LogError } from '../../base/error-log.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'
import {
  DesktopRendererHealthGate,
  type DesktopRendererHealthGateOptions,
  type FailedBootReport,
  RENDERER_BOOT_TIMEOUT_MS,
  type RendererHealthVerdict,
} from './gate.ts'

export interface RendererBootMonitorOptions {
  /** Hears every verdict. `true` means that the listener deals with a failed one itself. */
  onRendererBoot?(report: RendererBootReport): boolean | undefined
  offerPluginRecovery(report: FailedBootReport): Promise<void>
  readonly logError: LogError
}

/** Holds the one health gate of a start and acts on its verdict. */
export class RendererBootMonitor {
  readonly #options: RendererBootMonitorOptions
  #gate: DesktopRendererHealthGate | undefined
  /**
   * False until a healthy verdict has been handled; a failed or cancelled one sets it back.
   */
  #bootedHealthy = false

  constructor(options: RendererBootMonitorOptions) {
    this.#options = options
  }

  /** Kept after the verdict, so that its failure reason stays readable. */
  get gate(): DesktopRendererHealthGate | undefined {
    return this.#gate
  }

  get bootedHealthy(): boolean {
    return this.#bootedHealthy
  }

  begin(
    options: DesktopRendererHealthGateOptions,
    timeoutMs = RENDERER_BOOT_TIMEOUT_MS,
  ): Promise<RendererHealthVerdict> {
    if (this.#gate) throw desktopError('renderer boot monitoring already started')
    const gate = new DesktopRendererHealthGate(options)
    const pending = gate.begin(timeoutMs)
    // Stored only once begin has returned, so a begin that throws leaves no gate behind.
    this.#gate = gate
    // A rejected verdict skips #handle and goes straight to the caller.
    return pending.then((verdict) => {
      this.#handle(verdict.report)
      return verdict
    })
  }

  cancelForSwitch(): void {
    this.#gate?.cancelForSwitch()
    this.#gate = undefined
  }

  #handle(report: RendererBootReport): void {
    const { logError, offerPluginRecovery } = this.#options
    this.#bootedHealthy = report.status === 'healthy'
    if (report.status === 'failed') {
      // An empty list joins to a falsy string, so `||` brings in the fallback; ['a', 'b'] gives
      // "a, b".
      const plugins = report.plugins.join(', ') || 'Unknown client plugin'
      const error = report.error ?? 'The client Loader did not provide an error message.'
      logError(`renderer boot failed (plugins: ${plugins}): ${error}`)
    }
    if (this.#takenInCharge(report) || report.status !== 'failed') return
    // Not awaited, so an open recovery does not hold up the verdict.
    offerPluginRecovery(report).catch((cause: unknown) =>
      logError(`failed to show plugin recovery: ${errorMessage(cause)}`),
    )
  }

  #takenInCharge(report: RendererBootReport): boolean {
    try {
      // Only an exact true takes charge. A missing listener, one that returns nothing and one that
      // throws all leave the failure to plugin recovery.
      return this.#options.onRendererBoot?.(report) === true
    } catch (cause) {
      this.#options.logError(`failed to persist renderer boot health: ${errorMessage(cause)}`)
      return false
    }
  }
}
