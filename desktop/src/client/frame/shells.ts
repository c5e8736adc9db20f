// The presentations in which the desktop, not the framework, lays the page out.
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { desktopError } from '../../contracts/errors.ts'
import { EXTENDED_INNER_CORNER_RADIUS } from '../../contracts/window-geometry.ts'
import type { DesktopClientEnvironment, DesktopClientMode } from '../environment.ts'
import { SIDEBAR_COLLAPSED } from '../layout/columns.ts'
import { installDesktopLayout } from '../layout/install.ts'
import { DesktopLayoutState } from '../layout/state.ts'
import { disposeAll, installStyles, markElement } from '../page/document.ts'
import type { DesktopSettingsClientControl } from '../settings/register.tsx'
import titlebarStyles from '../titlebar/titlebar.scss'
import { AdvancedFrame, type AdvancedFrameInjected, ExtendedFrame } from './frame.tsx'
import framedStyles from './framed.scss'
import ownedStyles from './owned.scss'
import { DesktopThemePresenter } from './theme-presenter.ts'

/**
 * Slots that whichever frame fills `root` opens below it. `main` is keyed because several panels
 * register there, each under its own key, and the layout asks for one by that key. `as const`
 * keeps the kinds and scopes as literal types instead of widening them to `string`.
 */
const ROOT_CHILDREN = {
  sidebar: { kind: 'single', scope: 'root' },
  main: { kind: 'keyed', scope: 'root' },
  rightbar: { kind: 'single', scope: 'root' },
  'shell.overlay': { kind: 'list', scope: 'root' },
} as const

/**
 * The width goes in front of the stylesheet as a custom property, so the SCSS can read the value
 * of `SIDEBAR_COLLAPSED` without holding a second copy that could drift.
 */
export function installDesktopOwnedStyles(): () => void {
  const constants = `.tovuDesktopFrame{--tovu-desktop-sidebar-collapsed:${SIDEBAR_COLLAPSED}px}`
  return installStyles('desktop-owned-layout', constants + ownedStyles)
}

export function installExtendedStyles(): () => void {
  const constants = `.tovuDesktopFrame{--tovu-desktop-inner-radius:${EXTENDED_INNER_CORNER_RADIUS}px}`
  return installStyles(
    'framed-shell',
    constants + framedStyles + titlebarStyles,
    'tovu-desktop-framed-styles',
  )
}

/**
 * Each shell calls this before it registers anything, so a wrong mode throws while there is still
 * nothing to undo.
 */
function requireMode(shell: string, mode: DesktopClientMode, accepted: DesktopClientMode[]): void {
  if (!accepted.includes(mode)) throw desktopError(`${shell} shell received mode ${JSON.stringify(mode)}`)
}

function markBody({ mode, platform, material }: DesktopClientEnvironment): () => void {
  return markElement(document.body, {
    'data-tovu-desktop-mode': mode,
    'data-tovu-desktop-platform': platform,
    'data-tovu-desktop-material': material,
  })
}

/**
 * The callback reads the `main` entries each time the layout asks whether a panel exists, so
 * panels registered or removed after this call are taken into account.
 */
function takeOverLayout(ctx: ClientContext): DesktopLayoutState {
  const layout = new DesktopLayoutState((id) =>
    ctx.slots.entries('main').some(({ options }) => options.key === id),
  )
  installDesktopLayout(ctx, layout)
  return layout
}

/**
 * The current theme is applied at once, since the listener hears only of later changes. The
 * returned clean-up drops both the listener and what the presenter put on the document.
 */
function presentTheme(ctx: ClientContext): () => void {
  const presenter = new DesktopThemePresenter()
  presenter.apply(ctx.theme.getTheme())
  return disposeAll(
    () => presenter.dispose(),
    ctx.on('theme/change', (theme) => presenter.apply(theme)),
  )
}

/**
 * `inject` hands out the same object each time, so the frame works on the very
 * `DesktopLayoutState` that `takeOverLayout` installed. A replacement frame must accept the props
 * of `AdvancedFrame`.
 */
function occupyRoot(
  ctx: ClientContext,
  Frame: typeof AdvancedFrame,
  injected: AdvancedFrameInjected,
): () => void {
  return ctx.slots.register({ name: 'root', children: ROOT_CHILDREN, inject: () => injected }, Frame)
}

/** The page has the whole window, and draws no title bar. */
export function applyAdvancedShell(
  ctx: ClientContext,
  environment: DesktopClientEnvironment,
  _settings?: DesktopSettingsClientControl,
): void {
  const { mode, platform } = environment
  requireMode('advanced', mode, ['advanced'])
  const layout = takeOverLayout(ctx)
  // Marks and styles share one effect, so they come and go together.
  ctx.effect(
    () => disposeAll(markBody(environment), installDesktopOwnedStyles()),
    'desktop: advanced shell styles',
  )
  ctx.effect(() => presentTheme(ctx), 'desktop: theme presenter')
  ctx.effect(() => occupyRoot(ctx, AdvancedFrame, { layout, platform }), 'desktop: advanced root slot')
}

/** The page lies below a native title band, which forms one L-shaped frame with the sidebar. */
export function applyExtendedShell(
  ctx: ClientContext,
  environment: DesktopClientEnvironment,
  settings?: DesktopSettingsClientControl,
): void {
  const { mode, platform } = environment
  requireMode('extended', mode, ['extended'])
  const layout = takeOverLayout(ctx)
  ctx.effect(installDesktopOwnedStyles, 'desktop: extended owned layout styles')
  ctx.effect(() => presentTheme(ctx), 'desktop: extended theme presenter')
  ctx.effect(() => occupyRoot(ctx, ExtendedFrame, { layout, platform }), 'desktop: extended root slot')
  // The body is marked in there and not above, so the extended mode gets its marks once.
  applyFramedShell(ctx, environment, settings)
}

/** Only the markers and styles that keep the Web client inside a native frame. */
export function applyFramedShell(
  ctx: ClientContext,
  environment: DesktopClientEnvironment,
  _settings?: DesktopSettingsClientControl,
): void {
  // `extended` is accepted too, because `applyExtendedShell` ends by calling this function.
  requireMode('framed', environment.mode, ['compatibility', 'extended'])
  ctx.effect(() => {
    const root = document.getElementById('root')
    // Thrown before the first mark is set, so a page without the root element keeps no
    // half-applied frame.
    if (!root) throw desktopError('framed shell requires the upstream root')
    return disposeAll(
      markBody(environment),
      markElement(root, { 'data-tovu-desktop-content-viewport': '' }),
      installExtendedStyles(),
    )
  }, `desktop: independent ${environment.mode} frame styles`)
}
