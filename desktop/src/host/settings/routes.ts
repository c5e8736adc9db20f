/*
 * Binds each settings path to a handler that checks the request, calls one controller method and
 * shapes the outcome. The read goes through serveJsonRead; the rest are built by `post`, which
 * adds the controller to a JSON route description. A route's `parse` gives undefined for a bad
 * body, and its `run` gets the parsed value. Operations that may leave work for later pass through
 * `deferring`, which picks the status and hands on the callback that must follow the answer.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isDesktopMarketProviderName } from '../../contracts/market.ts'
import { isDesktopMenuAction } from '../../contracts/menu-actions.ts'
import { hasExactKeys, isRecord } from '../../contracts/records.ts'
import * as paths from '../../contracts/routes.ts'
import {
  type JsonOutcome,
  type JsonRoute,
  type JsonRouteScope,
  parseEmptyBody,
  serveJsonRead,
  serveJsonRoute,
} from '../../plugin-kit/http/json-route.ts'
import { isDesktopProfileName } from '../../profiles/catalog/profile-name.ts'
import type { DesktopSettingsController, DesktopSettingsPostResponse } from './controller.ts'

/**
 * The controller comes in with each call, so the handlers can be module constants that hold no
 * Host of their own.
 */
type Handler = (
  request: IncomingMessage,
  response: ServerResponse,
  scope: JsonRouteScope,
  controller: DesktopSettingsController,
) => Promise<void>

/**
 * The same as a JsonRoute, except that `run` also takes the controller. `post` closes that gap.
 */
interface PostRoute<Input> extends Omit<JsonRoute<Input>, 'run'> {
  run(controller: DesktopSettingsController, input: Input): JsonOutcome | Promise<JsonOutcome>
}

/**
 * These calls run while the module loads, above the definition of onlyField. That works because
 * function declarations are hoisted; as a const arrow function it would throw here.
 */
const parseProfileName = onlyField('name', isDesktopProfileName)
const parseMarketProvider = onlyField('provider', isDesktopMarketProviderName)
/**
 * TypeScript infers the type predicate from the typeof test. A parsed false is a valid opt-out, so
 * it must be told apart from undefined, not tested for truth.
 */
const parseFrOptIn = onlyField('enabled', (value) => typeof value === 'boolean')

export const handleDesktopSettingsRequest: Handler = (request, response, scope, controller) =>
  serveJsonRead(request, response, scope, {
    operation: 'read settings',
    failure: [500, 'desktop settings unavailable'],
    // Called inside `run`, so the view is built per request and a throw falls within the route's
    // own handling.
    run: () => ({ body: controller.read() }),
  })

export const handleDesktopProfileCreateRequest = post({
  parse: parseProfileName,
  invalid: 'invalid profile creation request',
  operation: 'create profile',
  failure: [409, 'profile could not be created'],
  // 201 because a profile was made. The body is the full settings view, so the page needs no
  // second read.
  run: (controller, name) => ({ status: 201, body: controller.createProfile(name) }),
})

export const handleDesktopProfileDeleteRequest = post({
  parse: parseProfileName,
  invalid: 'invalid profile deletion request',
  operation: 'delete profile',
  failure: [409, 'profile could not be deleted'],
  // Awaited before the body is made, so a failed deletion rejects instead of answering with a
  // view.
  run: async (controller, name) => ({ body: await controller.deleteProfile(name) }),
})

export const handleDesktopProfileSelectRequest = post({
  parse: parseProfileName,
  invalid: 'invalid profile selection request',
  operation: 'select profile',
  failure: [409, 'profile could not be selected'],
  // The selection is prepared before any status is chosen. It becomes a 202 if a restart must
  // follow, otherwise a 200.
  run: async (controller, name) => deferring(await controller.selectProfile(name)),
})

export const handleDesktopFrSelectRequest = post({
  parse: parseFrOptIn,
  invalid: 'invalid FR selection request',
  operation: 'select FR plugin',
  failure: [500, 'FR selection could not be saved'],
  run: async (controller, enabled) => deferring(await controller.selectFr(enabled)),
})

export const handleDesktopMarketSelectRequest = post({
  parse: parseMarketProvider,
  invalid: 'invalid Market selection request',
  operation: 'select Market provider',
  failure: [500, 'Market selection could not be saved'],
  // selectMarket returns no callback, so a success here is a 200.
  run: async (controller, provider) => deferring(await controller.selectMarket(provider)),
})

export const handleDesktopTerminalOpenRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid terminal request',
  operation: 'open terminal',
  failure: [500, 'terminal could not be opened'],
  run: (controller) => ({ body: controller.openTerminal() }),
})

export const handleDesktopRestartRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid restart request',
  operation: 'restart Desktop',
  // No `failure` is given: restart only builds an answer and a callback, and the launcher is first
  // called after the response.
  run: (controller) => deferring(controller.restart()),
})

export const handleDesktopRecoveryRestartRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid recovery restart request',
  operation: 'restart Desktop in recovery mode',
  run: (controller) => deferring(controller.restartToRecovery()),
})

export const handleDesktopRendererReloadRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid renderer reload request',
  operation: 'reload renderer',
  // The reload has to wait for the answer, because it replaces the page that is waiting for it.
  run: (controller) => deferring(controller.reloadRenderer()),
})

export const handleDesktopDeveloperToolsToggleRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid Developer Tools request',
  operation: 'toggle Developer Tools',
  failure: [500, 'Developer Tools could not be toggled'],
  run: (controller) => ({ body: controller.toggleDeveloperTools() }),
})

export const handleDesktopMenuActionRequest = post({
  // Unlike onlyField, this tolerates further keys beside `action`, but only the checked action is
  // passed on.
  parse: (body) => (isRecord(body) && isDesktopMenuAction(body.action) ? body.action : undefined),
  invalid: 'invalid application menu action',
  // A function here, so that the operation's name includes the action that was asked for.
  operation: (action) => `application menu ${action}`,
  failure: [500, 'application menu action failed'],
  run: (controller, action) => ({ body: controller.runMenuAction(action) }),
})

export const handleDesktopDiagnosticsExportRequest = post({
  parse: parseEmptyBody,
  invalid: 'invalid diagnostic export request',
  operation: 'export diagnostics',
  failure: [500, 'diagnostics could not be exported'],
  // The answer waits until the export has finished, so a failed export can still be told to the
  // page.
  run: async (controller) => ({ body: await controller.exportDiagnostics() }),
})

/** The routes that the settings controller stands behind, by path. */
export const DESKTOP_SETTINGS_ROUTES: Readonly<Record<string, Handler>> = {
  [paths.DESKTOP_SETTINGS_PATH]: handleDesktopSettingsRequest,
  [paths.DESKTOP_PROFILE_CREATE_PATH]: handleDesktopProfileCreateRequest,
  [paths.DESKTOP_PROFILE_DELETE_PATH]: handleDesktopProfileDeleteRequest,
  [paths.DESKTOP_PROFILE_SELECT_PATH]: handleDesktopProfileSelectRequest,
  [paths.DESKTOP_FR_SELECT_PATH]: handleDesktopFrSelectRequest,
  [paths.DESKTOP_MARKET_SELECT_PATH]: handleDesktopMarketSelectRequest,
  [paths.DESKTOP_TERMINAL_OPEN_PATH]: handleDesktopTerminalOpenRequest,
  [paths.DESKTOP_RESTART_PATH]: handleDesktopRestartRequest,
  [paths.DESKTOP_RECOVERY_RESTART_PATH]: handleDesktopRecoveryRestartRequest,
  [paths.DESKTOP_RENDERER_RELOAD_PATH]: handleDesktopRendererReloadRequest,
  [paths.DESKTOP_DEVELOPER_TOOLS_TOGGLE_PATH]: handleDesktopDeveloperToolsToggleRequest,
  [paths.DESKTOP_MENU_ACTION_PATH]: handleDesktopMenuActionRequest,
  [paths.DESKTOP_DIAGNOSTICS_EXPORT_PATH]: handleDesktopDiagnosticsExportRequest,
}

/**
 * Spreads the route and replaces only `run`, with one that has this request's controller bound in.
 */
function post<Input>(route: PostRoute<Input>): Handler {
  return (request, response, scope, controller) =>
    serveJsonRoute(request, response, scope, { ...route, run: (input) => route.run(controller, input) })
}

/**
 * Builds a parser for a body with exactly one key. For 'name', a body such as {"name":"a","x":1}
 * is refused even if "a" is a valid name.
 */
function onlyField<T>(
  key: string,
  accepts: (value: unknown) => value is T,
): (body: unknown) => T | undefined {
  // A wrong shape turns the value into undefined, which then has to pass `accepts` like any other
  // value. The guard must therefore refuse undefined.
  return (body) => {
    const value = hasExactKeys(body, [key]) ? body[key] : undefined
    return accepts(value) ? value : undefined
  }
}

/** 202 says that the launcher still has work to do after the answer. */
function deferring({ response, afterResponse }: DesktopSettingsPostResponse): JsonOutcome {
  // A selection without a restart has `afterResponse: undefined` and gives 200; one with a restart
  // gives 202.
  return { status: afterResponse ? 202 : 200, body: response, afterResponse }
}
