import { Deadline } from '../../base/timer.ts'
import type { DesktopStartupFailureStage } from '../../contracts/startup.ts'

export const DESKTOP_SHUTDOWN_TIMEOUT_MS = 5_000

export interface DesktopShutdown {
  readonly requested: boolean
  request(code: number): Promise<void>
}

/** A shutdown that always ends: when the disposal does, at the deadline, or at once on a second request. */
export function createDesktopShutdown(
  dispose: () => Promise<void>,
  exit: (code: number) => void,
  timeoutMs = DESKTOP_SHUTDOWN_TIMEOUT_MS,
): DesktopShutdown {
  const deadline = new Deadline()
  let disposal: Promise<void> | undefined
  let exited = false

  function exitOnce(code: number): void {
    if (exited) return
    exited = true
    deadline.cancel()
    exit(code)
  }

  return {
    get requested() {
      return disposal !== undefined
    },
    request(code) {
      if (disposal) {
        exitOnce(code)
        return disposal
      }
      const fail = () => exitOnce(code === 0 ? 1 : code)
      deadline.start(timeoutMs, fail)
      disposal = Promise.resolve()
        .then(dispose)
        .then(() => exitOnce(code), fail)
      return disposal
    },
  }
}

export interface DesktopNativeExit {
  prepareToQuit(): void
  /** Without arguments, the default relaunch command line. */
  relaunch(args?: readonly string[]): void
  exit(code: number): void
}

export interface DesktopExitCoordinator {
  requestRelaunch(args?: readonly string[]): void
  /** Carries out a launch by the user that came while the application was ending. */
  launchAfterwards(args: readonly string[]): void
  /** For an installer, or the end of the user's session: nothing may follow this end. */
  endForGood(): void
  finish(code: number): void
}

export function createDesktopExitCoordinator(
  native: DesktopNativeExit,
  beforeExit: () => void,
): DesktopExitCoordinator {
  let relaunchArguments: readonly string[] | undefined
  let launchArguments: readonly string[] | undefined
  let forGood = false

  function relaunch(code: number): void {
    // A failed generation is relaunched by none but the user: it would fail again, for ever.
    if (relaunchArguments && code === 0)
      native.relaunch(relaunchArguments.length > 0 ? relaunchArguments : undefined)
    else if (launchArguments) native.relaunch(launchArguments)
  }

  return {
    requestRelaunch(args = []) {
      relaunchArguments = args
    },
    launchAfterwards(args) {
      // The first launch starts an application, and those after it only bring it forward.
      launchArguments ??= args
    },
    endForGood() {
      forGood = true
    },
    finish(code) {
      beforeExit()
      native.prepareToQuit()
      if (!forGood) relaunch(code)
      native.exit(code)
    },
  }
}

/** Turns signals and the platform's quit request into an orderly shutdown. Returns the remover. */
export function installShutdownRequests(
  signals: NodeJS.EventEmitter,
  nativeApp: NodeJS.EventEmitter,
  requestQuit: (code: number) => void,
): () => void {
  const quitInOrder = (event: { preventDefault(): void }) => {
    event.preventDefault()
    requestQuit(0)
  }
  const sources = [
    [signals, 'SIGINT', () => requestQuit(130)],
    [signals, 'SIGTERM', () => requestQuit(0)],
    [nativeApp, 'before-quit', quitInOrder],
    // Without a listener the platform quits when its last window closes, such as an early dialog.
    [nativeApp, 'window-all-closed', () => {}],
  ] as const
  for (const [emitter, event, listener] of sources) emitter.on(event, listener)
  return () => {
    for (const [emitter, event, listener] of sources) emitter.off(event, listener)
  }
}

export type DesktopStartupFailureRoute = 'stderr-only' | 'startup-recovery'

/** Once windows can open, a failure in any stage reaches the Recovery Assistant. */
export function routeDesktopStartupFailure(failure: {
  appReady: boolean
  stage: DesktopStartupFailureStage
}): DesktopStartupFailureRoute {
  return failure.appReady ? 'startup-recovery' : 'stderr-only'
}
