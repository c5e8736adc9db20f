/*
 * Connects the Host's HTTP paths to their handlers and gives each handler the part of the runtime
 * or context that it needs. The handlers get callbacks rather than the runtime itself, so a native
 * action starts only when a handler calls for it. The certificate download goes through
 * mountRoute, and the others through mountPrivateRoute.
 */
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { logFailure } from '../../base/error-log.ts'
import * as paths from '../../contracts/routes.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import { jsonRouteScope, mountPrivateRoute, mountRoute } from '../../plugin-kit/http/private-route.ts'
import { handleCaDownloadRequest } from '../routes/ca-download.ts'
import {
  handleDesktopDirectoryPickerRequest,
  handleDesktopDirectoryValidationRequest,
} from '../routes/directories.ts'
import { handleDesktopOpenPathRequest } from '../routes/open-path.ts'
import { handleRendererBootRequest } from '../routes/renderer-boot.ts'
import { DESKTOP_SETTINGS_ROUTES } from '../settings/routes.ts'

export function mountCaRoute(ctx: Context): void {
  // The certificate is read from the service at each request, so the route may be mounted before
  // there is one.
  mountRoute(ctx, 'public LAN HTTPS CA route', paths.DESKTOP_LAN_HTTPS_CA_PATH, (request, response) =>
    handleCaDownloadRequest(request, response, ctx.desktopLanHttps.caCertificate),
  )
}

export function mountSettingsRoutes(ctx: Context): void {
  const controller = ctx.get('desktopSettingsController')
  // The controller is optional: without it none of the settings paths are mounted, and the rest of
  // the shell goes on.
  if (!controller) return
  const scope = jsonRouteScope(ctx)
  // The table's keys are the paths themselves, so a new entry there is mounted without a change
  // here. All handlers share one scope and one controller.
  for (const [path, handle] of Object.entries(DESKTOP_SETTINGS_ROUTES)) {
    mountPrivateRoute(ctx, `private settings route ${path}`, path, (request, response) =>
      handle(request, response, scope, controller),
    )
  }
}

export function mountRendererBootRoute(ctx: Context, runtime: DesktopRuntime): void {
  // Taken once at mounting and then used for every report, as the directory routes below do too.
  const { expectedOrigin } = jsonRouteScope(ctx)
  mountPrivateRoute(ctx, 'renderer boot report route', paths.RENDERER_BOOT_REPORT_PATH, (request, response) =>
    handleRendererBootRequest(request, response, expectedOrigin, (report) =>
      runtime.reportRendererBoot(report),
    ),
  )
}

export function mountNativePathRoutes(ctx: Context, runtime: DesktopRuntime): void {
  // The directory routes exist on Windows only; opening a path is mounted on every platform.
  if (runtime.platform === 'win32') mountDirectoryRoutes(ctx, runtime)
  // The skills directory is worked out for each request from the Tovu home of that moment, and the
  // handler gets it along with the callback that opens a path.
  mountPrivateRoute(ctx, 'open path route', paths.DESKTOP_OPEN_PATH_PATH, (request, response) =>
    handleDesktopOpenPathRequest(request, response, join(resolveTovuHome(), 'skills'), (path) =>
      runtime.openPath(path),
    ),
  )
}

function mountDirectoryRoutes(ctx: Context, runtime: DesktopRuntime): void {
  const { expectedOrigin } = jsonRouteScope(ctx)
  mountPrivateRoute(
    ctx,
    'native directory picker route',
    paths.DESKTOP_DIRECTORY_PICKER_PATH,
    (request, response) =>
      handleDesktopDirectoryPickerRequest(
        request,
        response,
        expectedOrigin,
        () => runtime.pickDirectory(),
        logFailure(ctx.logger, 'native directory picker failed'),
      ),
  )
  // Checks a path that the handler supplies, where the picker above takes none. Each of the two
  // has its own failure text, so the log tells them apart.
  mountPrivateRoute(
    ctx,
    'workspace directory validation route',
    paths.DESKTOP_DIRECTORY_VALIDATOR_PATH,
    (request, response) =>
      handleDesktopDirectoryValidationRequest(
        request,
        response,
        expectedOrigin,
        (path) => runtime.validateDirectory(path),
        logFailure(ctx.logger, 'workspace directory validation failed'),
      ),
  )
}
