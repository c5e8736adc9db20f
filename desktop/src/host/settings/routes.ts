import type { IncomingMessage, ServerResponse } from 'node:http'
import { isDesktopMarketProviderName } from '../../contracts/market.ts'
import { isDesktopMenuAction } from '../../contracts/menu-actions.ts'
import { hasExactKeys, isRecord } from '../../contracts/records.ts'
import * as paths from '../../contracts/routes.ts'
import { isDesktopProfileName } from '../../profiles/catalog/profile-name.ts'
import {
  type JsonOutcome,
  type JsonRoute,
  type JsonRouteScope,
  parseEmptyBody,
  serveJsonRead,
  serveJsonRoute,
} from '../http/json-route.ts'
import { ACCEPTED, type DesktopSettingsController, type DesktopSettingsPostResponse } from './controller.ts'

type Handler = (request: IncomingMessage, response: ServerResponse) => Promise<void>

/** The handler of each private settings route, by path. */
export function desktopSettingsRoutes(
  controller: DesktopSettingsController,
  scope: JsonRouteScope,
): Record<string, Handler> {
  function post<Input>(route: JsonRoute<Input>): Handler {
    return (request, response) => serveJsonRoute(request, response, scope, route)
  }

  return {
    [paths.DESKTOP_SETTINGS_PATH]: (request, response) =>
      serveJsonRead(request, response, scope, {
        operation: 'read settings',
        failure: [500, 'desktop settings unavailable'],
        run: () => ({ body: controller.read() }),
      }),
    [paths.DESKTOP_PROFILE_CREATE_PATH]: post({
      parse: parseProfileName,
      invalid: 'invalid profile creation request',
      operation: 'create profile',
      failure: [409, 'profile could not be created'],
      run: (name) => ({ status: 201, body: controller.createProfile(name) }),
    }),
    [paths.DESKTOP_PROFILE_DELETE_PATH]: post({
      parse: parseProfileName,
      invalid: 'invalid profile deletion request',
      operation: 'delete profile',
      failure: [409, 'profile could not be deleted'],
      run: async (name) => ({ body: await controller.deleteProfile(name) }),
    }),
    [paths.DESKTOP_PROFILE_SELECT_PATH]: post({
      parse: parseProfileName,
      invalid: 'invalid profile selection request',
      operation: 'select profile',
      failure: [409, 'profile could not be selected'],
      run: async (name) => deferring(await controller.selectProfile(name)),
    }),
    [paths.DESKTOP_FR_SELECT_PATH]: post({
      parse: parseFrOptIn,
      invalid: 'invalid FR selection request',
      operation: 'select FR plugin',
      failure: [500, 'FR selection could not be saved'],
      run: async (enabled) => deferring(await controller.selectFr(enabled)),
    }),
    [paths.DESKTOP_MARKET_SELECT_PATH]: post({
      parse: parseMarketProvider,
      invalid: 'invalid Market selection request',
      operation: 'select Market provider',
      failure: [500, 'Market selection could not be saved'],
      run: async (provider) => deferring(await controller.selectMarket(provider)),
    }),
    [paths.DESKTOP_TERMINAL_OPEN_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid terminal request',
      operation: 'open terminal',
      failure: [500, 'terminal could not be opened'],
      run: () => ({ body: controller.openTerminal() }),
    }),
    [paths.DESKTOP_RESTART_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid restart request',
      operation: 'restart Desktop',
      run: () => deferring(controller.restart()),
    }),
    [paths.DESKTOP_RECOVERY_RESTART_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid recovery restart request',
      operation: 'restart Desktop in recovery mode',
      run: () => deferring(controller.restartToRecovery()),
    }),
    [paths.DESKTOP_RENDERER_RELOAD_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid renderer reload request',
      operation: 'reload renderer',
      run: () => deferring(controller.reloadRenderer()),
    }),
    [paths.DESKTOP_DEVELOPER_TOOLS_TOGGLE_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid Developer Tools request',
      operation: 'toggle Developer Tools',
      failure: [500, 'Developer Tools could not be toggled'],
      run: () => ({ body: controller.toggleDeveloperTools() }),
    }),
    [paths.DESKTOP_MENU_ACTION_PATH]: post({
      parse: (body) => (isRecord(body) && isDesktopMenuAction(body.action) ? body.action : undefined),
      invalid: 'invalid application menu action',
      operation: (action) => `application menu ${action}`,
      failure: [500, 'application menu action failed'],
      run: (action) => ({ body: controller.runMenuAction(action) }),
    }),
    [paths.DESKTOP_DIAGNOSTICS_EXPORT_PATH]: post({
      parse: parseEmptyBody,
      invalid: 'invalid diagnostic export request',
      operation: 'export diagnostics',
      failure: [500, 'diagnostics could not be exported'],
      run: async () => ({ body: await controller.exportDiagnostics() }),
    }),
  }
}

/** Mounted by the updates plugin. It answers once the user has closed the check's last dialog. */
export function handleDesktopUpdateCheckRequest(
  request: IncomingMessage,
  response: ServerResponse,
  scope: JsonRouteScope,
  checkNow: () => Promise<void>,
): Promise<void> {
  return serveJsonRoute(request, response, scope, {
    parse: parseEmptyBody,
    invalid: 'invalid update check request',
    operation: 'check for updates',
    failure: [500, 'updates could not be checked'],
    async run() {
      await checkNow()
      return { body: ACCEPTED }
    },
  })
}

function onlyField<T>(
  key: string,
  accepts: (value: unknown) => value is T,
): (body: unknown) => T | undefined {
  return (body) => {
    const value = hasExactKeys(body, [key]) ? body[key] : undefined
    return accepts(value) ? value : undefined
  }
}

const parseProfileName = onlyField('name', isDesktopProfileName)
const parseMarketProvider = onlyField('provider', isDesktopMarketProviderName)
const parseFrOptIn = onlyField('enabled', (value) => typeof value === 'boolean')

/** 202 says that the launcher still has work to do after the answer. */
function deferring({ response, afterResponse }: DesktopSettingsPostResponse): JsonOutcome {
  return { status: afterResponse ? 202 : 200, body: response, afterResponse }
}
