/*
 * Carries out the application menu's commands on one window and its page. `runMenuAction` checks
 * the name, then calls the matching entry of a table. Most entries act on the window or the page
 * at once; the help actions and the about dialog start asynchronous work. That work is not
 * awaited, so the caller gets control back first and a rejection ends as a line in the error log.
 */
import { app, type BrowserWindow, type WebContents } from 'electron'
import { errorLog } from '../../base/error-log.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { DESKTOP_MENU_ACTIONS, type DesktopMenuAction } from '../../contracts/menu-actions.ts'
import { isOneOf } from '../../contracts/records.ts'
import { showDesktopMessageBox } from '../../local-windows/dialog/dialog-window.ts'
import { aboutPanelCopy } from '../texts/menu-texts.ts'
import { applicationHelpActions, type DesktopHelpMenuActions, systemMenuLocale } from './help-actions.ts'

export interface MenuActionTarget {
  readonly window: BrowserWindow
  readonly renderer: WebContents
  readonly productName: string
  readonly profilePath: string | undefined
}

type Action = (target: MenuActionTarget) => void

/**
 * Electron's zoom levels are exponents of 1.2, so half a level is about 9.5 %, and two steps up
 * from 0 give level 1, or 120 %.
 */
const ZOOM_STEP = 0.5

const zoomBy =
  (step: number): Action =>
  ({ renderer }) =>
    renderer.setZoomLevel(renderer.getZoomLevel() + step)

/**
 * The actions are built at each click, with the profile path of that click's target. `name` picks
 * the action and also labels its failure in the log.
 */
const help =
  (name: keyof DesktopHelpMenuActions): Action =>
  ({ profilePath }) =>
    inBackground(`application menu ${name}`, applicationHelpActions(profilePath)[name]())

/**
 * A full `Record`: a name added to `DesktopMenuAction` does not compile until it has an entry
 * here.
 */
const ACTIONS: Record<DesktopMenuAction, Action> = {
  undo: ({ renderer }) => renderer.undo(),
  redo: ({ renderer }) => renderer.redo(),
  cut: ({ renderer }) => renderer.cut(),
  copy: ({ renderer }) => renderer.copy(),
  paste: ({ renderer }) => renderer.paste(),
  pasteAndMatchStyle: ({ renderer }) => renderer.pasteAndMatchStyle(),
  delete: ({ renderer }) => renderer.delete(),
  selectAll: ({ renderer }) => renderer.selectAll(),
  reload: ({ renderer }) => renderer.reload(),
  forceReload: ({ renderer }) => renderer.reloadIgnoringCache(),
  toggleDeveloperTools: ({ renderer }) => toggleDeveloperTools(renderer),
  zoomIn: zoomBy(ZOOM_STEP),
  zoomOut: zoomBy(-ZOOM_STEP),
  resetZoom: ({ renderer }) => renderer.setZoomLevel(0),
  toggleFullScreen: ({ window }) => window.setFullScreen(!window.isFullScreen()),
  minimize: ({ window }) => window.minimize(),
  toggleMaximize: ({ window }) => (window.isMaximized() ? window.unmaximize() : window.maximize()),
  close: ({ window }) => window.close(),
  quit: () => app.quit(),
  clearTodayLogs: help('clearTodayLogs'),
  openLogsDirectory: help('openLogsDirectory'),
  openUserDirectory: help('openUserDirectory'),
  openEnvironmentDirectory: help('openEnvironmentDirectory'),
  about: ({ productName }) => inBackground('about dialog', showAboutPanel(productName)),
}

/**
 * Throws before it touches the window or the page when the name is not in the list.
 */
export function runMenuAction(action: DesktopMenuAction, target: MenuActionTarget): void {
  // The name has crossed the Host's channel, where types mean nothing.
  if (!isOneOf(DESKTOP_MENU_ACTIONS, action)) {
    throw desktopError(`unsupported application menu action ${JSON.stringify(action)}`)
  }
  ACTIONS[action](target)
}

export function toggleDeveloperTools(renderer: WebContents): void {
  if (renderer.isDevToolsOpened()) renderer.closeDevTools()
  else renderer.openDevTools({ mode: 'detach', activate: true })
}

async function showAboutPanel(productName: string): Promise<void> {
  const copy = aboutPanelCopy(systemMenuLocale())
  const { electron, chrome, node } = process.versions
  await showDesktopMessageBox({
    type: 'info',
    title: `${copy.about} ${productName}`,
    message: productName,
    detail: `${copy.version} ${app.getVersion()}\nElectron ${electron} · Chromium ${chrome} · Node.js ${node}`,
    buttons: [copy.ok],
  })
}

/**
 * Takes charge of a promise that nobody awaits; without the `catch` its rejection would go
 * unhandled. `errorLog()` is called only once there is a failure.
 */
function inBackground(name: string, work: Promise<void>): void {
  work.catch((cause: unknown) => errorLog()(`${name} failed: ${errorMessage(cause)}`))
}
