// What the tabs are built from.
import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { pageAnswerAddress } from '../../contracts/page-answer.ts'
import {
  type DesktopStartupRecoveryAction,
  type DesktopStartupRecoveryViewModel,
  RECOVERY_SCHEME,
} from '../../contracts/recovery.ts'
import type { DesktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { Card, CardDescription, CardTitle } from '../shared/kit/card.tsx'
import { classNames } from '../shared/kit/class-names.ts'
import { RecoveryActionLink, type RecoveryActionLinkProps } from '../shared/recovery-actions.tsx'

/**
 * RecoveryApp hands the same pair to the reason card, the tabs and each panel, so a panel can read
 * any part of the view model without new props in between.
 */
export interface PanelProps {
  readonly state: DesktopStartupRecoveryViewModel
  readonly copy: DesktopRecoveryCopy
}

/**
 * Links, the profile list and the data panel's send all get their addresses here, which keeps them
 * under the one RECOVERY_SCHEME.
 */
export function actionHref(action: DesktopStartupRecoveryAction): string {
  return pageAnswerAddress(RECOVERY_SCHEME, action)
}

export function ActionLink({
  to,
  icon: Icon,
  ...props
}: Omit<RecoveryActionLinkProps, 'href' | 'icon'> & {
  /**
   * Takes the place of href, which is omitted from the props so that a caller has to give a typed
   * action and not a raw address.
   */
  readonly to: DesktopStartupRecoveryAction
  readonly icon?: LucideIcon
}) {
  // The icon arrives as a component and becomes an element here; without one, undefined is passed
  // on. The spread comes last, but href and icon are not part of its type, so it is not meant to
  // replace them.
  return <RecoveryActionLink href={actionHref(to)} icon={Icon && <Icon />} {...props} />
}

export function ActionRow({ children }: { readonly children: ReactNode }) {
  return <div className="flex flex-wrap justify-end gap-2">{children}</div>
}

const SIGN_TONES = {
  neutral: 'bg-secondary text-foreground/80',
  warning: 'bg-amber-500/15 text-amber-700 dark:text-amber-400',
  destructive: 'bg-destructive/10 text-destructive',
}

/**
 * A square icon badge used by the tool cards and the reason card; the tone changes its colours,
 * not its size.
 */
export function Sign({
  icon: Icon,
  tone = 'neutral',
}: {
  readonly icon: LucideIcon
  readonly tone?: keyof typeof SIGN_TONES
}) {
  return (
    <span className={classNames('grid size-9 shrink-0 place-items-center rounded-lg', SIGN_TONES[tone])}>
      <Icon className="size-4.5" />
    </span>
  )
}

interface ToolCardProps {
  readonly icon: LucideIcon
  readonly title: string
  readonly text: string
  /** Stands at the right of the heading. */
  readonly aside?: ReactNode
  /**
   * Colours the border and the sign. Links inside the card are not affected and need their own
   * destructive variant.
   */
  readonly destructive?: boolean
  readonly children?: ReactNode
}

export function ToolCard({ icon, title, text, aside, destructive, children }: ToolCardProps) {
  return (
    <Card className={classNames('px-4', destructive && 'border-destructive/40')}>
      <div className="flex items-start gap-3">
        <Sign icon={icon} tone={destructive ? 'destructive' : 'neutral'} />
        <div className="-mt-0.5 min-w-0 flex-1 space-y-0.5">
          <CardTitle>{title}</CardTitle>
          <CardDescription>{text}</CardDescription>
        </div>
        {aside}
      </div>
      {children}
    </Card>
  )
}

export function CodeBlock({
  className,
  children,
}: {
  readonly className?: string
  /**
   * A plain string, whose line breaks survive through whitespace-pre-wrap; wrap-anywhere breaks
   * long paths that have no spaces.
   */
  readonly children: string
}) {
  // select-text is needed because the main element of the recovery page turns text selection off,
  // and paths and error details are worth copying.
  return (
    <pre
      className={classNames(
        'rounded-md bg-muted px-3 py-2 font-mono text-xs leading-relaxed wrap-anywhere whitespace-pre-wrap select-text',
        className,
      )}
    >
      {children}
    </pre>
  )
}
