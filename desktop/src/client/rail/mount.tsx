/*
 * Sets up the rail's part of the page and offers its service to other plugins. `mountDesktopRail`
 * prepares the body and the styles, mounts the strip and the surface host as two separate views,
 * and hands back one disposer for all of it. The two views share nothing but the record in
 * `store.ts`, through which a click in the strip opens a surface in the other.
 */
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import type { DesktopClientEnvironment } from '../environment.ts'
import { addBodyClass, disposeAll, installStyles, markElement, mountOnBody } from '../page/document.ts'
import { provideService } from '../page/service.ts'
import { installOfficialSettingsStyles, watchOfficialSettingsDialog } from '../settings/official-dialog.ts'
import { installUserChromeStyles } from '../user/mount.tsx'
import styles from './rail.scss'
import { RAIL_SERVICE } from './store.ts'
import { DesktopRailSurface, DesktopRailView } from './views.tsx'

/**
 * `RAIL_SERVICE` is a module constant, so what a plugin registers through it lands in the record
 * that the views draw.
 */
export function provideDesktopRail(ctx: ClientContext): () => void {
  return provideService(ctx, 'desktopRail', RAIL_SERVICE)
}

/** Puts the strip to the left of the Web client, and the surface host over it. */
export function mountDesktopRail(environment: DesktopClientEnvironment): () => void {
  // Arguments are evaluated from top to bottom, so the body class, the platform mark and the
  // styles are requested before either view is mounted.
  return disposeAll(
    addBodyClass('tovu-has-desktop-rail'),
    markElement(document.body, { 'data-desktop-platform': environment.platform }),
    installStyles('rail', styles),
    installUserChromeStyles(),
    installOfficialSettingsStyles(),
    watchOfficialSettingsDialog(),
    mountOnBody(
      {
        role: 'desktop-rail',
        className: 'tovuDesktopRailHost',
        before: document.querySelector('body > #root'),
      },
      <DesktopRailView environment={environment} />,
    ),
    mountOnBody(
      { role: 'desktop-rail-surface', className: 'tovuDesktopRailSurfaceHost' },
      <DesktopRailSurface environment={environment} />,
    ),
  )
}
