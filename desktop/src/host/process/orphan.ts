// A Host that outlives the main process ends itself, unless it is blocked.
import { spawn } from 'node:child_process'
import { withScriptMode } from '../../base/script-mode.ts'

export const ORPHAN_DEADLINE_MS = 5000

/** Leaves a small process behind that kills the Host if it misses its own deadline. */
export function watchOrphan(executable: string, pid: number): void {
  // The probe throws once the Host is gone, so the watcher ends before the id can be anyone else's.
  const script = `process.on('uncaughtException', () => process.exit())
    setInterval(() => process.kill(${pid}, 0), 100)
    setTimeout(() => { process.kill(${pid}, 'SIGKILL'); process.exit() }, ${ORPHAN_DEADLINE_MS + 1000})`
  const env = withScriptMode(process.env)
  spawn(executable, ['-e', script], { env, detached: true, stdio: 'ignore', windowsHide: true })
}
