/*
 * Mounts two HTTP routes on the Host: one moves the desktop from one user's home to another's, the
 * other passes provider sync requests on. A user session request goes through the connection
 * check, the origin check and a check that switching is possible, and only then reaches its
 * handler. The handler gets callbacks that lead back here, where a switch prepares the new home,
 * records it under the user data directory and then asks the runtime to change over. The record
 * comes first, so a failed change has to be undone in it.
 */
import { mkdirSync } from 'node:fs'
import type { Context } from '@tarnel-ai/korvel'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { userHomeDirectoryPath } from '../../account/login-memory.ts'
import { handleDesktopProviderSyncRequest } from '../../account/providers/route.ts'
import {
  type DesktopUserSessionRouteOptions,
  handleDesktopUserSessionRequest,
  UserSessionReports,
} from '../../account/user-session-route.ts'
import { logFailure } from '../../base/error-log.ts'
import { PRIVATE_DIRECTORY_MODE } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { DESKTOP_PROVIDER_SYNC_PATH, DESKTOP_USER_SESSION_PATH } from '../../contracts/routes.ts'
import type { SwitchUserSession } from '../../contracts/runtime.ts'
import { recordDesktopUserSwitch, resolveDesktopDataDirectory } from '../../homes/data-directory.ts'
import { isSamePath } from '../../homes/paths.ts'
import { readableLocation } from '../../homes/user-home.ts'
import { answerBare } from '../../plugin-kit/http/answers.ts'
import { hasForeignOrigin } from '../../plugin-kit/http/origin.ts'
import { mountPrivateRoute, mountRoute, rejectDesktopRequest } from '../../plugin-kit/http/private-route.ts'

export function mountUserSessionRoute(ctx: Context): void {
  // On standard error too, which reaches the launcher: this route ends the Host, and its log with it.
  const trace = (what: string) => {
    process.stderr.write(`[user-session-route] ${what}\n`)
    ctx.logger.info(`tovu-plugin-desktop: user session route ${what}`)
  }
  // One object for the lifetime of the route: the options are built anew for each request, so
  // reports kept in them would not be seen by the next one.
  const reports = new UserSessionReports()
  mountRoute(ctx, 'user session route', DESKTOP_USER_SESSION_PATH, (request, response) => {
    trace(`hit (${request.method ?? 'unknown'})`)
    // On a true result nothing is written here: the answer is left to the check itself.
    if (rejectDesktopRequest(ctx, request, response)) return trace('rejected by connection trust')
    if (hasForeignOrigin(request)) return answerBare(response, 403, 'forbidden')
    // Read at each request, not at mounting. An unset or empty variable ends in the 500 below, as
    // there is no directory to record the switch in.
    const userDataDir = process.env.TOVU_DESKTOP_USER_DATA
    if (!userDataDir || !ctx.get('desktopUserSwitch')?.available)
      return answerBare(response, 500, 'user session unavailable')
    return handleDesktopUserSessionRequest(request, response, userSessionOptions(ctx, userDataDir, reports))
  })
}

export function mountProviderSyncRoute(ctx: Context, providerApiBaseUrl: string | undefined): void {
  mountPrivateRoute(ctx, 'provider sync route', DESKTOP_PROVIDER_SYNC_PATH, (request, response) =>
    hasForeignOrigin(request)
      ? answerBare(response, 403, 'forbidden')
      : handleDesktopProviderSyncRequest(request, response, { ctx, providerApiBaseUrl }),
  )
}

function userSessionOptions(
  ctx: Context,
  userDataDir: string,
  reports: UserSessionReports,
): DesktopUserSessionRouteOptions {
  const log = (what: string) => ctx.logger.info(`tovu-plugin-desktop: user session switch ${what}`)
  const reportError = logFailure(ctx.logger, 'failed to record the user session')

  // Going from home A to B records A to B, then calls switchUser. If that rejects, B to A is
  // recorded and the first error is thrown again; a failure of the second recording is only
  // logged, so it cannot hide the first. If the first recording rejects, switchUser is not called
  // at all.
  async function switchToHomeOf(userKey: string, session?: SwitchUserSession): Promise<void> {
    // Matters only when no readable location is recorded and the current home has to be resolved
    // instead.
    const source = process.env.TOVU_HOME ? 'environment' : 'default'
    // The outgoing home need not be there any more: its disk may have been unplugged.
    const current =
      readableLocation(userDataDir) ?? resolveDesktopDataDirectory(userDataDir, resolveTovuHome(), source)
    const homeDir = userHomeDirectoryPath(userKey)
    attempt(() => mkdirSync(homeDir, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })) // recording checks it
    const recorded = await recordDesktopUserSwitch(userDataDir, current, homeDir)
    try {
      await ctx.desktopRuntime.switchUser(session)
    } catch (cause) {
      // Recovery mode follows the locator, and must not act on the home of someone who never got in.
      await recordDesktopUserSwitch(userDataDir, recorded, current.homeDir).catch(reportError)
      throw cause
    }
  }

  return {
    userDataDir,
    reports,
    reportError,
    isRunningHome: (homeDir) => isSamePath(homeDir, resolveTovuHome()),
    // An empty key means sign-out: the runtime switches without a session, and no home is recorded
    // here.
    scheduleAccountSwitch(userKey) {
      log(userKey ? `requested for ${userKey}` : 'requested (sign-out)')
      return userKey ? switchToHomeOf(userKey) : ctx.desktopRuntime.switchUser()
    },
    // Passes the session on to the runtime, which the scheduled switch above does without.
    switchWithSession(session) {
      log(`for ${session.userKey} (authenticated)`)
      return switchToHomeOf(session.userKey, session)
    },
  }
}
