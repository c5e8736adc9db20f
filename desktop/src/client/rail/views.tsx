/*
 * Draws the strip of rail items and the surface of the open entry. Both views subscribe to the
 * same store: a click on an item toggles the active id there, and the surface view then draws the
 * entry with that id. Whatever comes from a plugin, icon or surface, is drawn inside a
 * `PluginContent` boundary. While a surface is open it holds the Escape listeners and the keyboard
 * focus, and gives both up when it goes.
 */
import { MessageOutlined } from '@ant-design/icons'
import { type ComponentPropsWithoutRef, type ReactNode, useEffect, useRef, useSyncExternalStore } from 'react'
import { DesktopBrandMark } from '../brand/marks.tsx'
import type { DesktopClientEnvironment } from '../environment.ts'
import { returnFocus } from '../page/focus.ts'
import { DesktopUserRailAvatar } from '../user/avatar.tsx'
import { closeOnEscape } from './escape.ts'
import { resolveRailIcon } from './icon.tsx'
import { PluginContent, PluginEntries } from './plugin-content.tsx'
import {
  closeDesktopRail,
  type DesktopRailEntry,
  railSnapshot,
  sortedRailEntries,
  sortedRailFooterEntries,
  subscribeRail,
  toggleDesktopRailEntry,
} from './store.ts'
import { WindowButtons } from './window-buttons.tsx'

interface RailProps {
  readonly environment: DesktopClientEnvironment
}

interface ItemProps extends ComponentPropsWithoutRef<'button'> {
  readonly label: string
  readonly glyph: ReactNode
  readonly active: boolean
}

/**
 * The remaining button props are spread last, so a caller's `aria-label` wins over the one made
 * from `label`; the chat item relies on that. An inactive item gets no `data-active` attribute at
 * all, since `undefined` leaves it out.
 */
function Item({ label, glyph, active, ...button }: ItemProps) {
  return (
    <button
      type="button"
      className="tovuDesktopRail__item"
      title={label}
      aria-label={label}
      data-active={active || undefined}
      {...button}
    >
      <span className="tovuDesktopRail__nav-icon" aria-hidden="true">
        {glyph}
      </span>
      <span className="tovuDesktopRail__label">{label}</span>
    </button>
  )
}

export function DesktopRailView({ environment: { platform, mode } }: RailProps) {
  const { entries, activeId } = useSyncExternalStore(subscribeRail, railSnapshot)
  const inChat = activeId === undefined
  const footer = sortedRailFooterEntries(entries)
  // The icon has a boundary of its own inside the button, so one that throws leaves an item that
  // still shows its label and can be clicked.
  const item = (entry: DesktopRailEntry) => (
    <Item
      label={entry.label}
      glyph={<PluginContent entry={entry} draw={({ icon }) => resolveRailIcon(icon)} />}
      active={entry.id === activeId}
      aria-pressed={entry.id === activeId}
      onClick={() => toggleDesktopRailEntry(entry.id)}
    />
  )
  return (
    <nav className="tovuDesktopRail" data-platform={platform} data-mode={mode} aria-label="平台导航">
      {platform === 'win32' && <WindowButtons />}
      <div className="tovuDesktopRail__brand" data-testid="desktop-rail-brand">
        <DesktopBrandMark size={28} />
      </div>
      <Item
        label="会话"
        glyph={<MessageOutlined />}
        active={inChat}
        aria-label="会话（回到聊天）"
        aria-current={inChat ? 'page' : undefined}
        onClick={closeDesktopRail}
      />
      <div className="tovuDesktopRail__entries">
        <PluginEntries entries={sortedRailEntries(entries)} draw={item} />
      </div>
      <div className="tovuDesktopRail__footer" data-count={footer.length}>
        <PluginEntries entries={footer} draw={item} />
        <DesktopUserRailAvatar />
      </div>
    </nav>
  )
}

function OpenSurface({
  entry,
  environment: { platform, mode },
}: RailProps & { readonly entry: DesktopRailEntry }) {
  // `closeOnEscape` returns its own disposer, which React takes as the effect's cleanup. The
  // listeners thus exist only while a surface is mounted.
  useEffect(closeOnEscape, [])

  // Otherwise the keyboard would go on through the Web client, which now lies hidden underneath.
  const surface = useRef<HTMLElement>(null)
  // Read during the first render, before the effect below moves the focus. Later renders pass a
  // new value too, but `useRef` keeps the first.
  const opener = useRef(document.activeElement)
  useEffect(() => {
    // Effects of children run before those of their parent, so a plugin may already have focused a
    // field of its own, which is then left alone. The section itself can take the focus only
    // because of its `tabIndex` of -1.
    if (!surface.current?.contains(document.activeElement)) surface.current?.focus()
    return () => returnFocus(opener.current)
  }, [])

  // `entry.render()` is called within the inner boundary, so a surface that throws blanks only the
  // contents, and the dialog keeps its focus and its Escape handling. Calling it on the entry also
  // preserves `this` for plugins that need it.
  return (
    <section
      ref={surface}
      tabIndex={-1}
      className="tovuDesktopRailSurface"
      role="dialog"
      aria-label={entry.label}
    >
      {mode === 'advanced' && platform === 'darwin' && (
        <div className="tovuDesktopRailSurface__drag" aria-hidden="true" />
      )}
      <PluginContent entry={entry} draw={() => entry.render()} />
    </section>
  )
}

export function DesktopRailSurface({ environment }: RailProps) {
  const { entries, activeId } = useSyncExternalStore(subscribeRail, railSnapshot)
  // Holds one entry at most, because registering an id replaces its predecessor, and none while
  // the chat is shown. It stays a list so that `PluginEntries` can keep the boundary of a surface
  // that has just closed.
  const open = entries.filter(({ id }) => id === activeId)
  const draw = (entry: DesktopRailEntry) => <OpenSurface entry={entry} environment={environment} />
  return <PluginEntries entries={open} draw={draw} />
}
