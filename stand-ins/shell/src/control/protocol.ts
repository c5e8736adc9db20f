// What travels over the control socket.

export interface Bounds {
  x: number
  y: number
  width: number
  height: number
}

export interface PageState {
  url: string
  loading: boolean
  crashed: boolean
  zoomLevel: number
  devToolsOpen: boolean
  /** Where Playwright finds the page, once it has one. */
  target: { devtools: string; id: string } | null
}

/** A window whose own document was never loaded stands for its first view. */
export interface WindowState extends PageState {
  id: number
  title: string
  visible: boolean
  focused: boolean
  minimized: boolean
  maximized: boolean
  fullScreen: boolean
  bounds: Bounds
  parent: number | null
  views: (PageState & { bounds: Bounds })[]
  /** Its options, and the requests that have no effect here. */
  recorded: Record<string, unknown>
}

export interface MenuEntry {
  label: string
  enabled: boolean
  checked: boolean
  submenu: MenuEntry[]
}

export interface Chooser {
  kind: ChooserAnswer['kind']
  options: unknown
  answered: boolean
}

/** No paths, or no path, cancels. */
export type ChooserAnswer =
  | { kind: 'open'; paths: string[] }
  | { kind: 'save'; path?: string }
  | { kind: 'message'; response: number }

export interface KeyPress {
  key: string
  control?: boolean
  meta?: boolean
  alt?: boolean
  shift?: boolean
}

export interface ShellState {
  pid: number
  /** The Chromium that shows the oldest window; none before the first has started. */
  devtools: string | null
  windows: WindowState[]
  tray: MenuEntry[]
  menu: MenuEntry[]
  notifications: { title: string; body: string }[]
  opened: string[]
  badge: number
  choosers: Chooser[]
  recorded: Record<string, unknown>
}
