import type { MenuItemConstructorOptions } from 'electron'
import type { LogError } from '../../base/error-log.ts'
import { errorMessage } from '../../contracts/errors.ts'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type {
  DesktopTrayItem,
  DesktopTrayItemRegistration,
  DesktopTraySubmenuItem,
} from '../../contracts/runtime.ts'
import { desktopTrayLabel } from '../../plugin-kit/tray-labels.ts'
import { literalLabel } from './literal-label.ts'
import { separated } from './sections.ts'

type Command = () => void | Promise<void>

const GROUPS = ['tools', 'profiles', 'status'] as const

/** The commands that plugins and the launcher contribute. The tray and the application menu both show them. */
export class TrayRegistry {
  /** Wrapped, so that one item registered twice is two entries. */
  readonly #entries = new Set<{ readonly item: DesktopTrayItem }>()
  readonly #rebuildMenus: () => void
  readonly #logError: LogError

  constructor(rebuildMenus: () => void, logError: LogError) {
    this.#rebuildMenus = rebuildMenus
    this.#logError = logError
  }

  register(item: DesktopTrayItem): DesktopTrayItemRegistration {
    const entry = { item }
    this.#entries.add(entry)
    this.#rebuildMenus()
    return {
      refresh: () => {
        if (this.#entries.has(entry)) this.#rebuildMenus()
      },
      dispose: () => {
        if (this.#entries.delete(entry)) this.#rebuildMenus()
      },
    }
  }

  /** Runs the update command to its end, as if chosen in the tray. False when it is missing or disabled. */
  async invokeUpdateCheck(): Promise<boolean> {
    const item = this.#items().find(({ id }) => id === 'check-for-updates')
    if (!item || item.enabled?.() === false) return false
    await item.invoke()
    return true
  }

  buildTrayTemplate(
    locale: DesktopLocale,
    productName: string,
    commands: { show: Command; quit: Command },
  ): MenuItemConstructorOptions[] {
    const open = desktopTrayLabel(locale, 'openDesktop', literalLabel(productName))
    return separated([
      [{ label: open, click: this.#onClick(commands.show) }],
      this.buildApplicationMenuItems(),
      [{ label: desktopTrayLabel(locale, 'quit'), click: this.#onClick(commands.quit) }],
    ])
  }

  buildApplicationMenuItems(): MenuItemConstructorOptions[] {
    const items = this.#items().sort((left, right) => left.order - right.order)
    return separated(
      GROUPS.map((group) => items.filter((item) => item.group === group).map((item) => this.#entry(item))),
    )
  }

  #items(): DesktopTrayItem[] {
    return [...this.#entries].map(({ item }) => item)
  }

  #entry(item: DesktopTraySubmenuItem & Pick<DesktopTrayItem, 'submenu'>): MenuItemConstructorOptions {
    return {
      label: literalLabel(item.label()),
      enabled: item.enabled?.() ?? true,
      ...(item.type ? { type: item.type } : {}),
      ...(item.checked ? { checked: item.checked() } : {}),
      ...(item.submenu
        ? { submenu: item.submenu().map((child) => this.#entry(child)) }
        : { click: this.#onClick(() => this.#choose(item)) }),
    }
  }

  #choose(item: DesktopTraySubmenuItem): void | Promise<void> {
    // Electron moves the mark on a click, even if the command is then declined or fails.
    if (item.checked) this.#rebuildMenus()
    return item.invoke()
  }

  /** Never inside the menu's own callback: a command may replace the very menu that is handling the click. */
  #onClick(command: Command): () => void {
    return () => {
      Promise.resolve()
        .then(command)
        .catch((cause: unknown) => this.#logError(`tray command failed: ${errorMessage(cause)}`))
    }
  }
}
