/*
 * Draws actions as links that look like buttons, and a footer that lines them up. Neither holds
 * state or a click handler: the address of a link carries the action.
 */
import type { ReactNode } from 'react'
import { type ButtonVariant, buttonClassName } from './kit/button.tsx'

export type RecoveryActionVariant = ButtonVariant

export interface RecoveryActionLinkProps {
  readonly href: string
  readonly icon?: ReactNode
  readonly variant?: RecoveryActionVariant
  readonly className?: string
  readonly children: ReactNode
}

/** A plain link: the page's window intercepts the navigation and acts on it. */
export function RecoveryActionLink({
  href,
  icon,
  variant = 'outline',
  className,
  children,
}: RecoveryActionLinkProps) {
  // Undraggable, since a browser otherwise lets the user drag a link's address away.
  return (
    <a href={href} draggable={false} className={buttonClassName(variant, className)}>
      {icon}
      {children}
    </a>
  )
}

export function RecoveryActionFooter({
  leading,
  children,
}: {
  /**
   * Its automatic margin pushes it to the left while the children stay at the right; when absent,
   * no wrapper is drawn.
   */
  readonly leading?: ReactNode
  readonly children?: ReactNode
}) {
  return (
    <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 border-t pt-4">
      {leading && <div className="mr-auto flex">{leading}</div>}
      {children}
    </footer>
  )
}
