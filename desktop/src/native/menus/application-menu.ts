/*
 * Builds menu templates as plain data for Electron; nothing is installed here.
 * `macApplicationMenuTemplate` lays out the menu bar with translated labels and takes the Help
 * menu as a ready-made item, which `helpMenuItem` can supply. The standard items carry Electron
 * roles and so need no click handlers, while the folder and log entries run the actions handed in.
 */
import type { MenuItemConstructorOptions } from 'electron'
import { errorLog, type LogError } from '../../base/error-log.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { applicationMenuLabels, desktopHelpMenuCopy, type NativeMenuLocale } from '../texts/menu-texts.ts'
import type { DesktopHelpMenuActions } from './help-actions.ts'
import { literalLabel } from './literal-label.ts'
import { separated } from './sections.ts'

type Role = NonNullable<MenuItemConstructorOptions['role']>

/** The whole macOS menu bar. The platform's default one is English only. */
export function macApplicationMenuTemplate(
  appName: string,
  locale: NativeMenuLocale,
  additions: readonly MenuItemConstructorOptions[] = [],
  help?: MenuItemConstructorOptions,
): MenuItemConstructorOptions[] {
  const labels = applicationMenuLabels(locale)
  // Works for roles whose name is also a key of the label table, which the parameter type
  // enforces. Roles with a differently named label, such as `unhide` with `showAll`, are written
  // out by hand.
  const standard = (...roles: (Role & keyof typeof labels)[]) =>
    roles.map((role) => ({ role, label: labels[role] }))
  const name = literalLabel(appName)
  // Puts the application's name after the translated verb, so an English label "Hide" and the name
  // "Demo" would give "Hide Demo".
  const named = (role: 'about' | 'hide' | 'quit') => ({ role, label: `${labels[role]} ${name}` })
  return [
    {
      label: name,
      submenu: separated([
        [named('about')],
        additions,
        standard('services'),
        [named('hide'), ...standard('hideOthers'), { role: 'unhide', label: labels.showAll }],
        [named('quit')],
      ]),
    },
    { label: labels.file, submenu: [{ role: 'close', label: labels.closeWindow }] },
    {
      label: labels.edit,
      submenu: separated([
        standard('undo', 'redo'),
        standard('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
      ]),
    },
    {
      label: labels.view,
      submenu: separated([
        standard('reload', 'forceReload', 'toggleDevTools'),
        standard('resetZoom', 'zoomIn', 'zoomOut'),
        [{ role: 'togglefullscreen', label: labels.toggleFullScreen }],
      ]),
    },
    {
      label: labels.window,
      submenu: separated([
        [...standard('minimize'), { role: 'zoom', label: labels.windowZoom }],
        [{ role: 'front', label: labels.windowFront }],
      ]),
    },
    ...(help ? [help] : []),
  ]
}

/**
 * The actions are handed over detached from their object, so an implementation must not rely on
 * `this`.
 */
export function helpMenuItem(
  locale: NativeMenuLocale,
  actions: DesktopHelpMenuActions,
  logError: LogError = errorLog(),
): MenuItemConstructorOptions {
  const copy = desktopHelpMenuCopy(locale)
  // `name` is fixed English text for the log, whereas `label` follows the user's language.
  const entry = (label: string, name: string, action: () => Promise<void>) => ({
    label,
    click() {
      // Electron does not wait for a click handler, so without this `catch` a failed action would
      // become an unhandled rejection. It covers rejections only: an action has to return a
      // promise and not throw directly.
      action().catch((cause: unknown) => logError(`help menu ${name} failed: ${errorMessage(cause)}`))
    },
  })
  return {
    label: copy.help,
    submenu: [
      {
        label: copy.logs,
        submenu: [
          entry(copy.clearTodayLogs, 'clear today logs', actions.clearTodayLogs),
          entry(copy.openLogsFolder, 'open logs directory', actions.openLogsDirectory),
        ],
      },
      {
        label: copy.directories,
        submenu: [
          entry(copy.userDirectory, 'open user directory', actions.openUserDirectory),
          entry(copy.environmentDirectory, 'open environment directory', actions.openEnvironmentDirectory),
        ],
      },
      { type: 'separator' },
      { role: 'toggleDevTools', label: copy.toggleDevTools, accelerator: 'F12' },
    ],
  }
}
