import { basename } from 'node:path'
import type { RecoveryDiagnosticsState } from '../../contracts/recovery.ts'
import { shareInFlight } from '../../contracts/single-run.ts'

/** The Assistant's one diagnostic archive, shared by everything that asks for it. */
export class DiagnosticArchive {
  state: RecoveryDiagnosticsState = { status: 'saving' }
  path: string | undefined
  /** Never fails: the outcome is in `state`, and after a failure the next call tries again. */
  readonly save: () => Promise<void>

  constructor(write: () => Promise<string>, onChange: (state: RecoveryDiagnosticsState) => void) {
    const enter = (state: RecoveryDiagnosticsState) => {
      if (state.status === this.state.status) return
      this.state = state
      onChange(state)
    }
    this.save = shareInFlight(async () => {
      if (this.path) return
      enter({ status: 'saving' })
      try {
        this.path = await write()
        enter({ status: 'saved', filename: basename(this.path) })
      } catch {
        enter({ status: 'failed' })
      }
    })
  }
}
