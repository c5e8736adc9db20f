import type { DesktopLogger } from '../../contracts/logging.ts'
import type { DesktopStartupFailureStage } from '../../contracts/startup.ts'
import {
  createDesktopLifecycleRecorder,
  type DesktopLifecycleRecorder,
} from '../../diagnostics/lifecycle/recorder.ts'

/** The stage that a start is in, which names a failure both in the lifecycle record and to the user. */
export class StartProgress {
  readonly recorder: DesktopLifecycleRecorder
  #stage: DesktopStartupFailureStage = 'platform-ready'

  constructor(options: { userDataDir: string; appVersion: string; logger: DesktopLogger }) {
    this.recorder = createDesktopLifecycleRecorder({
      ...options,
      platform: process.platform,
      arch: process.arch,
    })
    this.recorder.startStartup(this.#stage)
  }

  get stage(): DesktopStartupFailureStage {
    return this.#stage
  }

  enter(stage: DesktopStartupFailureStage): void {
    this.#stage = stage
    this.recorder.transitionStartupStage(stage)
  }
}
