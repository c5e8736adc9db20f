/*
 * Models menus as plain objects, without drawing them. `Menu.buildFromTemplate` and the `MenuItem`
 * constructor call each other down through nested submenus. A click runs a role's action or the
 * template's own callback, and both get the window that `records.focused` holds at that moment.
 */
import { unsupported } from '../unsupported.ts'
import { app } from './app.ts'
import type { BrowserWindow } from './browser-window.ts'
import { records } from './records.ts'
import { completeClass, type Subset } from './surface.ts'

type Template = Omit<Electron.MenuItemConstructorOptions, 'click' | 'submenu'> & {
  click?(item: MenuItem, window: BrowserWindow | undefined, event: Electron.KeyboardEvent): void
  submenu?: (Template | MenuItem)[] | Menu
}

/**
 * A role that is absent here can still be put in a menu. Only a click on it throws.
 */
const ROLES: Record<string, (window: BrowserWindow | undefined) => void> = {
  quit: () => app.quit(),
  hide: () => app.hide(),
  close: (window) => window?.close(),
  minimize: (window) => window?.minimize(),
  reload: (window) => window?.webContents.reload(),
  forceReload: (window) => window?.webContents.reloadIgnoringCache(),
}

export class MenuItem implements Subset<Electron.MenuItem, 'submenu'> {
  label: string
  type: Electron.MenuItem['type']
  enabled: boolean
  visible: boolean
  checked: boolean
  readonly submenu: Menu | undefined
  readonly #template: Template

  constructor(template: Template) {
    const { submenu } = template
    this.#template = template
    // An entry with only a role shows the role's name, so `{ role: 'quit' }` is labelled `quit`.
    this.label = template.label ?? template.role ?? ''
    this.type = template.type ?? (submenu ? 'submenu' : 'normal')
    this.enabled = template.enabled ?? true
    this.visible = template.visible ?? true
    this.checked = template.checked ?? false
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu
  }

  /** Not Electron's: the label as the user reads it. One `&` marks an accelerator, and two stand for one. */
  get shownLabel(): string {
    // `Save && E&xit` becomes `Save & Exit`: the pair captures its second `&`, and the single one
    // captures nothing.
    return this.label.replace(/&(&?)/g, '$1')
  }

  click(): void {
    const { role, click } = this.#template
    // Flipped before the callback runs, so the callback reads the new state.
    if (this.type === 'checkbox') this.checked = !this.checked
    // A role wins over a `click` callback in the same template.
    if (role) {
      const perform = ROLES[role]
      if (!perform) throw unsupported(`a click on the menu role ${role}`)
      perform(records.focused)
    } else click?.(this, records.focused, {})
  }
}

export class Menu {
  readonly items: MenuItem[] = []

  static buildFromTemplate(template: (Template | MenuItem)[]): Menu {
    const menu = new Menu()
    // An item that is already built is used as it is, so menus can share it along with its
    // `checked` state.
    menu.items.push(...template.map((item) => (item instanceof MenuItem ? item : new MenuItem(item))))
    return menu
  }

  static setApplicationMenu(menu: Menu | null): void {
    records.menu = menu
  }

  static getApplicationMenu(): Menu | null {
    return records.menu
  }
}

completeClass(MenuItem)
completeClass(Menu)
