/*
 * Draws the sidebar: brand, button for a new session, list of recent sessions and footer. `apply`
 * registers its texts, its styles and the component, and passes it the layout, session and
 * workspace services as props. The component keeps no state of its own; clicks call those
 * services, and the result comes back through the `collapsed` prop and the observable session
 * list. Brand, footer actions and settings are slots for other plugins to fill.
 */
import type {} from '@tarnel-ai/tovu-api-remotes/client'
import type {} from '@tarnel-ai/tovu-client-locale/client'
import type {} from '@tarnel-ai/tovu-client-ui-layout/client'
import {
  addStyles,
  Icon,
  IconButton,
  type LocaleProps,
  type SlotProps,
  useObservable,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext, ClientServices } from '@tarnel-ai/tovu-web-frontend/types'
import styles from './styles.scss'

/**
 * Each entry gives the props that a filler of the slot receives; `object` stands for none in
 * particular.
 */
declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface SlotMap {
    'sidebar.brand.mark': { size: number }
    'sidebar.brand.name': object
    'sidebar.footer.action': { collapsed: boolean }
    'sidebar.settings': { collapsed: boolean }
  }
  interface LocaleMap {
    sidebar: keyof typeof zh
  }
}

const zh = {
  collapse: '折叠侧边栏',
  expand: '展开侧边栏',
  newSession: '新会话',
  history: '最近会话',
  empty: '还没有会话',
}
const en = {
  collapse: 'Collapse sidebar',
  expand: 'Expand sidebar',
  newSession: 'New session',
  history: 'Recent',
  empty: 'No sessions yet',
}

/**
 * The picked services must match what `injected` returns in `apply`, since they arrive as plain
 * props.
 */
type SidebarProps = SlotProps<'sidebar'> &
  LocaleProps<'sidebar'> &
  Pick<ClientServices, 'layout' | 'sessions' | 'uiWorkspace'>

function History({ layout, sessions, t }: SidebarProps) {
  const { rows, current } = useObservable(sessions.list)
  // Blank sessions are left out before counting, so a list holding a single blank row still shows
  // the text for an empty history.
  const begun = rows.filter((row) => !row.blank)
  const open = (sessionId: string) => {
    // The panel selection is cleared first, and also when the session clicked is already the
    // current one. `startSession` below keeps the same order.
    layout.selectPanel(null)
    sessions.open(sessionId)
  }
  return (
    <nav className="tn_history" aria-label={t('history')}>
      <h2>{t('history')}</h2>
      {begun.length === 0 && <p>{t('empty')}</p>}
      {begun.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          className="tn_row"
          aria-current={id === current}
          onClick={() => open(id)}
        >
          <span className="tn_clip">{title}</span>
        </button>
      ))}
    </nav>
  )
}

/**
 * When collapsed, the history is unmounted and the button texts are dropped, so the buttons rely
 * on their `aria-label` for a name.
 */
function Sidebar(props: SidebarProps) {
  const { collapsed, layout, uiWorkspace, renderSlot, t } = props
  // Rendered once for both headers: collapsed, it sits inside the button that expands the sidebar;
  // expanded, it stands beside the brand name.
  const mark = renderSlot('sidebar.brand.mark', { size: 22 })
  const toggle = () => layout.toggleSidebar()
  const startSession = () => {
    layout.selectPanel(null)
    void uiWorkspace.startSession()
  }
  return (
    <div className="tn_sidebar" data-collapsed={collapsed}>
      {collapsed ? (
        <header>
          <button type="button" className="tn_iconButton tn_toggle" aria-label={t('expand')} onClick={toggle}>
            {mark}
            <Icon name="panel" className="tn_panelIcon" />
          </button>
        </header>
      ) : (
        <header>
          {mark}
          {renderSlot('sidebar.brand.name', {})}
          <IconButton icon="panel" label={t('collapse')} onClick={toggle} />
        </header>
      )}
      <button
        type="button"
        className="tn_button tn_newSession"
        aria-label={t('newSession')}
        onClick={startSession}
      >
        <Icon name="plus" size={16} />
        {!collapsed && t('newSession')}
      </button>
      {!collapsed && <History {...props} />}
      <footer>
        {renderSlot('sidebar.footer.action', { collapsed })}
        {renderSlot('sidebar.settings', { collapsed })}
      </footer>
    </div>
  )
}

export const inject = ['slots', 'locale', 'layout', 'sessions', 'uiWorkspace']

export function apply(ctx: ClientContext): void {
  const { slots, layout, sessions, uiWorkspace } = ctx
  ctx.effect(() => ctx.locale.register('sidebar', { zh, en }))
  ctx.effect(() => addStyles(styles))
  // `as const` keeps the literal types `single` and `root`, which would otherwise widen to string.
  const single = { kind: 'single', scope: 'root' } as const
  const children = {
    'sidebar.brand.mark': single,
    'sidebar.brand.name': single,
    'sidebar.footer.action': { kind: 'list', scope: 'root' },
    'sidebar.settings': single,
  } as const
  const injected = () => ({ layout, sessions, uiWorkspace })
  slots.inject('sidebar', () =>
    slots.register({ name: 'sidebar', locale: 'sidebar', children, inject: injected }, Sidebar),
  )
}
