/*
 * Renders a toggle button and, while open, a menu below it. The parent owns the open state: the
 * component only asks for a change through onOpenChange. While the menu is open, listeners on the
 * document watch for presses outside and for Escape, and the arrow keys move the focus among the
 * elements with the role menuitem.
 */
import { type ComponentPropsWithoutRef, type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'

export interface ActionMenuProps {
  readonly open: boolean
  /**
   * Spread after the button's own props, so a prop of the same name replaces the default.
   */
  readonly toggle: ComponentPropsWithoutRef<'button'>
  readonly children: ReactNode
  onOpenChange(open: boolean): void
}

/** A button with a menu under it, which a press elsewhere or Escape closes. Choosing an item refocuses the button. */
export function ActionMenu({ open, toggle, onOpenChange, children }: ActionMenuProps) {
  const anchor = useRef<HTMLDivElement>(null)
  const button = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    if (!open) return
    const onPress = ({ target }: MouseEvent) => {
      if (!(target instanceof Node && anchor.current?.contains(target))) onOpenChange(false)
    }
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return
      // The settings dialog around the menu would close on the same key.
      event.stopPropagation()
      onOpenChange(false)
      button.current?.focus()
    }
    document.addEventListener('mousedown', onPress)
    // The capture phase lets this handler stop Escape before it reaches elements further down.
    // Removal has to pass the same true, or the listener would stay.
    document.addEventListener('keydown', onKey, true)
    return () => {
      document.removeEventListener('mousedown', onPress)
      document.removeEventListener('keydown', onKey, true)
    }
  }, [open, onOpenChange])

  function moveFocus(event: KeyboardEvent): void {
    if (!open || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
    event.preventDefault()
    const items = [...(anchor.current?.querySelectorAll<HTMLElement>('[role="menuitem"]') ?? [])]
    const current = items.findIndex((item) => item.matches(':focus'))
    // With three items and none focused, current is -1: down gives index 0, and up gives -1, which
    // at() reads as the last. Down from the last wraps to 0.
    items.at(event.key === 'ArrowDown' ? (current + 1) % items.length : Math.max(current, 0) - 1)?.focus()
  }

  return (
    <div ref={anchor} className="tovuDesktopNativeActionMenuAnchor">
      <button
        ref={button}
        type="button"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => onOpenChange(!open)}
        onKeyDown={moveFocus}
        {...toggle}
      />
      {open && (
        <div
          role="menu"
          className="tovuDesktopActionMenu"
          onKeyDown={moveFocus}
          onClickCapture={() => button.current?.focus()}
        >
          {children}
        </div>
      )}
    </div>
  )
}
