import { StyleProvider } from '@ant-design/cssinjs'
import { UserOutlined } from '@ant-design/icons'
import { Avatar, ConfigProvider, Dropdown, type MenuProps, theme } from 'antd'
import { useRef, useSyncExternalStore } from 'react'
import { DARK_THEME_ATTRIBUTE } from '../frame/theme-presenter.ts'
import { DESKTOP_USER_RAIL_ENTRY_ID, railSnapshot, subscribeRail } from '../rail/store.ts'
import { type DesktopUser, shownUserName, subscribeUser, userSnapshot } from './identity.ts'
import { accountMenuItems } from './menu.tsx'

// Without motion, like a native menu: a submenu that is still unfolding slips from under a quick pointer.
const LIGHT_THEME = { token: { motion: false } }
const DARK_THEME = { ...LIGHT_THEME, algorithm: theme.darkAlgorithm }

// The body says which theme is on, whether the desktop or the framework owns the layout.
const isDark = () => document.body.hasAttribute(DARK_THEME_ATTRIBUTE)

function subscribeDark(listener: () => void): () => void {
  const observer = new MutationObserver(listener)
  observer.observe(document.body, { attributeFilter: [DARK_THEME_ATTRIBUTE] })
  return () => observer.disconnect()
}

/** The Enter that chose an item would go on to press the avatar, which has the focus again by then. */
const consumeKey: MenuProps['onClick'] = ({ domEvent }) => domEvent.preventDefault()

export function DesktopUserAvatarGlyph({ user }: { readonly user: DesktopUser | null }) {
  return (
    <Avatar
      size={36}
      className={user ? 'tovuDesktopUserAvatar' : 'tovuDesktopUserAvatar--anonymous'}
      src={user?.avatar || undefined}
      alt={(user && shownUserName(user)) || undefined}
      // Also in place of an image that cannot be shown.
      icon={<UserOutlined aria-hidden />}
    />
  )
}

export function DesktopUserRailAvatar() {
  const { user } = useSyncExternalStore(subscribeUser, userSnapshot)
  const active = useSyncExternalStore(subscribeRail, railSnapshot).activeId === DESKTOP_USER_RAIL_ENTRY_ID
  const dark = useSyncExternalStore(subscribeDark, isDark)
  const trigger = useRef<HTMLButtonElement>(null)
  const label = user ? shownUserName(user) : '未登录'
  const button = (
    <button
      ref={trigger}
      type="button"
      className="tovuDesktopRail__item tovuDesktopRail__item--avatar"
      data-testid="button-user-avatar"
      data-active={active || undefined}
      aria-current={active ? 'page' : undefined}
      aria-haspopup={user ? 'menu' : undefined}
      title={label}
      aria-label={label}
    >
      <DesktopUserAvatarGlyph user={user} />
    </button>
  )
  if (!user) return button
  return (
    <StyleProvider>
      <ConfigProvider theme={dark ? DARK_THEME : LIGHT_THEME}>
        <Dropdown
          autoFocus
          // A kept menu would reopen on its last item, so the keys that led to the settings could sign out.
          destroyOnHidden
          onOpenChange={(open) => open || trigger.current?.focus()}
          trigger={['click']}
          placement="topLeft"
          menu={{ items: accountMenuItems(), style: { width: 200 }, onClick: consumeKey }}
        >
          {button}
        </Dropdown>
      </ConfigProvider>
    </StyleProvider>
  )
}
