/*
 * Runs the launcher's start as a fixed sequence of stages, where later ones take what earlier ones
 * returned. `start` admits one run at a time through `running`, `startOnce` hands whatever a stage
 * throws to `routeFailure`, and `runStages` leaves early through `start.exit.end`. A user switch
 * comes back in through `reenter` and goes through the same sequence.
 */
import { desktopError } from '../../contracts/errors.ts'
import { beginStart, type Start, type StartReentry } from './begin.ts'
import { routeFailure } from './failure.ts'
import { handleFatalLauncherFailure } from './last-resort.ts'
import { admitProfile } from './stages/admission.ts'
import { composeGeneration } from './stages/composition.ts'
import { chooseHome } from './stages/home.ts'
import { bootHost } from './stages/host.ts'
import { showNotices } from './stages/notices.ts'
import { selectProfile } from './stages/profile.ts'
import { becomeReady } from './stages/readiness.ts'
import { prepareRecovery } from './stages/recovery.ts'
import { commitWhenHealthy } from './stages/renderer.ts'
import { passSignInGate } from './stages/sign-in.ts'
import { bindUserSwitch } from './user-switch.ts'

let running: Promise<void> | undefined

/** Runs one start. It returns while the application keeps running; only the start's exit ends the process. */
export async function start(reentry?: StartReentry): Promise<void> {
  // Nothing is awaited between this check and the assignment, so a second caller finds `running`
  // already set.
  if (running) throw desktopError('a start() invocation is already running')
  running = startOnce(reentry)
  try {
    await running
  } finally {
    running = undefined
  }
}

async function startOnce(reentry: StartReentry | undefined): Promise<void> {
  // A failure in here has no start to be routed with, so it rejects to the caller of `start`.
  const start = await beginStart(reentry)
  if (start) await runStages(start).catch((cause) => routeFailure(start, cause))
}

async function runStages(start: Start): Promise<void> {
  const launch = await becomeReady(start)

  const account = await passSignInGate(start)
  if (account === 'closed') return start.exit.end('quit')
  const home = await chooseHome(start, account)

  const profile = selectProfile(start, home)
  const admission = await admitProfile(start, profile)
  if (admission !== 'admitted') return start.exit.end(admission)

  const checkpoints = prepareRecovery(start, launch, home, profile)
  if (start.recoveryRequested) return start.exit.end(await start.recovery.openOnRequest())

  const composed = await composeGeneration(start, launch, profile, checkpoints)
  const host = await bootHost(start, launch, profile, composed, account)
  // Until the Host's page is mounted, closing the resident window really closes it.
  if (account.window?.isDestroyed()) return start.exit.end('quit')
  // Bound before the commit below, so a switch can come while this run is still going.
  if (account.window && start.isolatedHost) bindUserSwitch(start, account.window, reenter)

  await commitWhenHealthy(start, composed, host)
  showNotices(start, home, composed)
}

/** A switch can arrive before the outgoing start has returned, and two starts must never overlap. */
async function reenter(reentry: StartReentry): Promise<void> {
  // `start` began waiting on this promise first, so its `finally` has cleared `running` before the
  // next line checks it.
  await running
  await start(reentry).catch(handleFatalLauncherFailure)
}
