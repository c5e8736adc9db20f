/*
 * Supplies the small building blocks that the interface packages share: icons, an icon button, a
 * hook for the Escape key, style sheet injection and the wording of failures. They are independent
 * of the slots and keep no shared state.
 */
import { type ButtonHTMLAttributes, useEffect } from 'react'

/**
 * Path data drawn on a 24 by 24 grid, matching the `viewBox` in `Icon`; a glyph on another grid
 * would come out cropped or too small.
 */
const GLYPHS = {
  panel: 'M5 4h14a2 2 0 0 1 2 2v12a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V6a2 2 0 0 1 2-2zM9 4v16',
  plus: 'M12 5v14M5 12h14',
  close: 'M6 6l12 12M18 6L6 18',
  up: 'M12 19V5M6 11l6-6 6 6',
  folder: 'M3 7a2 2 0 0 1 2-2h4l2 2.5h8a2 2 0 0 1 2 2V17a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2z',
  sliders: 'M4 7h9M17 7h3M4 17h3M11 17h9M15 5v4M9 15v4',
  tool: 'M5 7l5 5-5 5M13 17h6',
  spark: 'M12 3c.7 5 4 8.3 9 9-5 .7-8.3 4-9 9-.7-5-4-8.3-9-9 5-.7 8.3-4 9-9z',
}

type Glyph = keyof typeof GLYPHS

/**
 * Hidden from assistive technology, so the element around it must carry the label, as `IconButton`
 * does.
 */
export function Icon({ name, size = 18, className }: { name: Glyph; size?: number; className?: string }) {
  return (
    <svg
      className={`tn_icon ${className ?? ''}`}
      width={size}
      height={size}
      viewBox="0 0 24 24"
      aria-hidden="true"
    >
      <path d={GLYPHS[name]} />
    </svg>
  )
}

type IconButtonProps = { icon: Glyph; label: string } & ButtonHTMLAttributes<HTMLButtonElement>

/**
 * `className` is taken out to be joined with the base class. The remaining attributes are spread
 * last, so a caller can override the type, label or title.
 */
export function IconButton({ icon, label, className = '', ...rest }: IconButtonProps) {
  return (
    <button type="button" className={`tn_iconButton ${className}`} aria-label={label} title={label} {...rest}>
      <Icon name={icon} />
    </button>
  )
}

/**
 * The effect depends on the handler's identity: a function created during render makes the
 * listener come off and go on again with each redraw, but it also means the newest handler is the
 * one called.
 */
export function useEscapeKey(handler: () => void): void {
  useEffect(() => {
    const listener = (event: KeyboardEvent) => event.key === 'Escape' && handler()
    document.addEventListener('keydown', listener)
    return () => document.removeEventListener('keydown', listener)
  }, [handler])
}

/** Adds a style sheet to the page and returns its remover. */
export function addStyles(text: string): () => void {
  const element = Object.assign(document.createElement('style'), { textContent: text })
  document.head.append(element)
  return () => element.remove()
}

/**
 * A promise can reject with something other than an Error; such a value is shown in its string
 * form.
 */
export function failureText(failure: unknown): string {
  return failure instanceof Error ? failure.message : String(failure)
}
