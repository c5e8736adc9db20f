import {
  addStyles,
  createStore,
  type Observable,
  type SlotProps,
  useObservable,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ThemeSnapshot } from '@tarnel-ai/tovu-client-ui-theme/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import type { PanelInfo } from './contract.ts'
import styles from './styles.scss'

export type * from './contract.ts'

interface Columns {
  collapsed: boolean
  rightbarShown: boolean
}

function Frame({ columns, renderSlot, usePanelInfo }: SlotProps<'root'> & { columns: Observable<Columns> }) {
  const { collapsed, rightbarShown } = useObservable(columns)
  const panel = usePanelInfo((info) => info.activePanelId) ?? 'conversation'
  const width = collapsed ? 56 : 280
  const rightbar = { width: 400, viewportWidth: window.innerWidth, canShow: true }
  const gridTemplateColumns = `${width}px minmax(0, 1fr) ${rightbarShown ? rightbar.width : 0}px`
  return (
    <div className="tn_frame" style={{ gridTemplateColumns }} data-sidebar-collapsed={collapsed || undefined}>
      <aside>{renderSlot('sidebar', { collapsed, width })}</aside>
      <main>{renderSlot('main', {}, { key: panel })}</main>
      <aside>{renderSlot('rightbar', rightbar)}</aside>
      <div data-shell-overlay>{renderSlot('shell.overlay', {})}</div>
    </div>
  )
}

function presentTheme({ active }: ThemeSnapshot): void {
  document.documentElement.style.colorScheme = active.colorScheme
  document.body.toggleAttribute('data-tn-dark-theme', active.colorScheme === 'dark')
  for (const [name, value] of Object.entries(active.tokens)) document.body.style.setProperty(name, value)
}

export const inject = ['slots', 'theme']

export function apply(ctx: ClientContext): void {
  const columns = createStore<Columns>({ collapsed: false, rightbarShown: false })
  const change = (changes: Partial<Columns>) => columns.set({ ...columns.getSnapshot(), ...changes })
  const panelInfo = createStore<PanelInfo>({ activePanelId: null })
  let navigation = new AbortController()

  ctx.effect(() => addStyles(styles))
  presentTheme(ctx.theme.getTheme())
  ctx.on('theme/change', presentTheme)
  ctx.slots.provideRoot('panelInfo', panelInfo)
  ctx.provide('layout', {
    selectPanel(activePanelId) {
      navigation.abort()
      panelInfo.set({ activePanelId })
    },
    beginNavigation() {
      navigation.abort()
      navigation = new AbortController()
      return navigation.signal
    },
    toggleSidebar: () => change({ collapsed: !columns.getSnapshot().collapsed }),
    openRightbar: () => change({ rightbarShown: true }),
    closeRightbar: () => change({ rightbarShown: false }),
  })
  const children = {
    sidebar: { kind: 'single', scope: 'root' },
    main: { kind: 'keyed', scope: 'root' },
    rightbar: { kind: 'single', scope: 'root' },
    'shell.overlay': { kind: 'list', scope: 'root' },
  } as const
  ctx.slots.register({ name: 'root', children, inject: () => ({ columns }) }, Frame)
}
