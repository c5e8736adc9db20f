// A restart replaces the application's process with one that is not our child. It is followed by its run marker.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { isRunning } from '../desktop/src/base/is-running.ts'
import { outputPath } from '../desktop/src/base/package-paths.ts'
import { attempt } from '../desktop/src/contracts/attempt.ts'
import { onceAsync } from '../desktop/src/contracts/single-run.ts'
import { desktopActiveRunPath, readDesktopActiveRun } from '../desktop/src/diagnostics/crashes/active-run.ts'
import { defaultDesktopUserDataDirectory } from '../desktop/src/launcher/command/data-folder.ts'
import { DESKTOP_INSTALLER_QUIT_FLAG } from '../desktop/src/launcher/lifetime/command-line.ts'

const POLL_MS = 100
/** How long a relaunch gets to show itself, before the application counts as ended. */
const RELAUNCH_GRACE_MS = 5000

/** Runs the application through all its restarts, until it quits or Ctrl-C ends it. Returns the status. */
export async function runApplication(
  executable: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): Promise<number> {
  const onStandIn = executable === SHELL_EXECUTABLE
  const main = outputPath('main.js')
  const markedProcess = runsFromNowOn(onStandIn ? 'linux' : process.platform)
  // In a group of its own, so that Ctrl-C reaches it once, through us: twice would cut its shutdown short.
  const detached = process.platform !== 'win32'
  const first = spawn(executable, [main, ...args], { env, detached, stdio: ['ignore', 'pipe', 'pipe'] })
  first.stdout.pipe(process.stdout)
  first.stderr.pipe(process.stderr)
  const current = () => ((first.exitCode ?? first.signalCode) === null ? first.pid : markedProcess())

  let interrupted = false
  const interrupt = onceAsync(async () => {
    let pid = current()
    for (; !pid; pid = current()) await delay(POLL_MS, undefined, { ref: false })
    interrupted = true
    // On Windows a signal would kill it outright, so it is asked the way the installer asks.
    if (process.platform === 'win32')
      spawn(executable, [main, DESKTOP_INSTALLER_QUIT_FLAG], { env, stdio: 'ignore' })
    else attempt(() => process.kill(pid, 'SIGINT'))
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, interrupt)

  // The stand-in's relaunches inherit the pipes, which close with the last of them. Electron's do not.
  const [code] = await once(first, 'close')
  if (code === 0 && !onStandIn) {
    for (let seenAt = Date.now(); Date.now() - seenAt < RELAUNCH_GRACE_MS; await delay(POLL_MS)) {
      if (current()) seenAt = Date.now()
      else if (interrupted) break
    }
  }
  return interrupted ? 130 : (code ?? 1)
}

/** Finds the living process of a run that began after this call; an older one is somebody else's. */
function runsFromNowOn(platform: string): () => number | undefined {
  const marker = desktopActiveRunPath(defaultDesktopUserDataDirectory(platform))
  const since = Date.now()
  return () => {
    const run = attempt(() => readDesktopActiveRun(marker))
    return run && Date.parse(run.startedAt) >= since && isRunning(run.pid) ? run.pid : undefined
  }
}
