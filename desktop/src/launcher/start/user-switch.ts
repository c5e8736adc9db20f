import type { BrowserWindow } from 'electron'
import { shellDocumentQuery, TRANSITION_DOCUMENT } from '../../account/shell-documents.ts'
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { ShellSessionMachine } from '../lifetime/session-machine.ts'
import type { Start, StartReentry } from './begin.ts'
import { handleFatalLauncherFailure } from './last-resort.ts'
import { erpApiRoot, signIn } from './stages/sign-in.ts'

/** Lets the Host replace the signed-in user: this start is drained and retired, and another takes its window. */
export function bindUserSwitch(
  start: Start,
  window: BrowserWindow,
  reenter: (reentry: StartReentry) => Promise<void>,
): void {
  let covered = Promise.resolve()
  const machine: ShellSessionMachine<BrowserWindow> = new ShellSessionMachine({
    window,
    logger: start.logger,
    cancelBootMonitoring: () => start.runtime.cancelRendererBootForSwitch(),
    // A page that asks not to be left is asked again by a load that begins while its cover is still arriving. The
    // cover then takes the question away unanswered, and that load with it.
    drain: () => start.generation.release().finally(() => covered),
    async boot(session) {
      if (start.exit.shuttingDown) return
      start.exit.retire()
      await reenter({ residentWindow: window, session })
    },
    showTransition() {
      const query = shellDocumentQuery(DESKTOP_PRODUCT_NAME, undefined, 'zh')
      covered = window.loadFile(TRANSITION_DOCUMENT, { query }).catch(() => {}) // the next page replaces whatever is shown
    },
    showLogin: () => void signInNextUser().catch(handleFatalLauncherFailure),
  })

  async function signInNextUser(): Promise<void> {
    const session = window.isDestroyed() ? undefined : await signIn(window, erpApiRoot())
    await (session ? machine.switchUser(session) : start.exit.end('quit'))
  }

  start.runtime.bindSwitchUser((session) => machine.switchUser(session))
}
