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
  const machine: ShellSessionMachine<BrowserWindow> = new ShellSessionMachine({
    window,
    logger: start.logger,
    cancelBootMonitoring: () => start.runtime.cancelRendererBootForSwitch(),
    drain: () => start.generation.release(),
    async boot(session) {
      if (start.exit.shuttingDown) return
      start.exit.retire()
      await reenter({ residentWindow: window, session })
    },
    showTransition() {
      const query = shellDocumentQuery(DESKTOP_PRODUCT_NAME, undefined, 'zh')
      window.loadFile(TRANSITION_DOCUMENT, { query }).catch(() => {}) // the next page replaces whatever is shown
    },
    showLogin: () => void signInNextUser().catch(handleFatalLauncherFailure),
  })

  async function signInNextUser(): Promise<void> {
    const session = window.isDestroyed() ? undefined : await signIn(window, erpApiRoot())
    await (session ? machine.switchUser(session) : start.exit.end('quit'))
  }

  start.runtime.bindSwitchUser((session) => machine.switchUser(session))
}
