/*
 * Takes the place of the desktop's native side while a profile boots, so that checks can read
 * afterwards what was asked of it. Tray rows gather in a set, and locale and theme are plain
 * fields. Mounting copies both preferences out of the spec inherited from ScheduledShell, so the
 * spec has to be there before mountScheduled runs.
 */
import { join } from 'node:path'
import type { DesktopLocale } from '../../../src/contracts/locale.ts'
import type { DesktopThemeSource } from '../../../src/contracts/presentation.ts'
import type { DesktopRuntime, DesktopTrayItem, DesktopUpdateAdapter } from '../../../src/contracts/runtime.ts'
import { doNothing, resolveAtOnce, ScheduledShell } from '../boot/substitutes.ts'

/** The native runtime of a Windows 11 machine, which only records what it is asked for. */
export class WindowsRuntimeSubstitute extends ScheduledShell implements Partial<DesktopRuntime> {
  readonly platform = 'win32'
  readonly windowsBuild = 22631
  readonly updates: DesktopUpdateAdapter
  readonly trayItems = new Set<DesktopTrayItem>()
  locale: DesktopLocale = 'en'
  themeSource: DesktopThemeSource = 'system'

  readonly show = doNothing
  readonly openTerminal = doNothing
  readonly prepareToQuit = doNothing
  readonly requestRestart = resolveAtOnce

  constructor(home: string) {
    super()
    this.updates = {
      // Unpackaged, so that no background check is scheduled.
      isPackaged: false,
      canDownload: true,
      currentVersion: '2.0.0',
      statePath: join(home, 'update-state.json'),
      // Rejecting makes an unexpected update request fail with a clear message, where an empty
      // answer could go unnoticed.
      request: () => Promise.reject(new Error('profile smoke must not perform update requests')),
      confirmDownload: async () => false,
      showManualCheckResult: resolveAtOnce,
      downloadAndOpen: resolveAtOnce,
      revealDialogs: doNothing,
      notify: doNothing,
    }
  }

  /** The first steps of the real mount. */
  async mountScheduled(): Promise<void> {
    this.setLocalePreference(this.spec.readLocalePreference())
    this.setThemeSource(this.spec.readThemeSource())
  }

  /**
   * Rows are held by identity, so disposing removes exactly the registered object, and disposing
   * twice does nothing more.
   */
  registerTrayItem(item: DesktopTrayItem) {
    this.trayItems.add(item)
    return { refresh: doNothing, dispose: () => void this.trayItems.delete(item) }
  }

  /**
   * An undefined preference falls back to English, so the field never holds undefined.
   */
  setLocalePreference(locale: DesktopLocale | undefined): void {
    this.locale = locale ?? 'en'
  }

  setThemeSource(source: DesktopThemeSource): void {
    this.themeSource = source
  }
}
