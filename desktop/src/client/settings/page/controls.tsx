/*
 * Provides the building blocks the settings groups share: labelled sections, notices, radio cards
 * and switches, and a hook that reduces a settings scope to what a control needs. The components
 * hold no settings themselves. Values come in as props and choices go out through callbacks, so a
 * card or switch changes only when its owner renders it again.
 */
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import { type KeyboardEvent, type ReactNode, useId } from 'react'
import { useStore } from '../../page/store.ts'

export function useScope<Value>(scope: SettingsScope<Value>) {
  const { status, writable, value } = useStore(scope)
  // In any status other than `ready` and `unavailable` both flags are false: controls are
  // disabled, yet no read-only notice appears.
  return { value, writable: status === 'ready' && writable, unavailable: status === 'unavailable' }
}

export function Group({
  name,
  title,
  intro,
  children,
}: {
  name: string
  title: string
  intro: string
  children: ReactNode
}) {
  // The id is built from `name`, so two groups on one page must not share a name.
  const id = `tovu-desktop-${name}-title`
  return (
    <section className="tovuDesktopSettingsGroup" aria-labelledby={id}>
      <header>
        <h3 id={id}>{title}</h3>
        <p>{intro}</p>
      </header>
      {children}
    </section>
  )
}

export function Notice({ alert = false, children }: { alert?: boolean; children: ReactNode }) {
  // The role decides how a screen reader announces the text: `alert` interrupts, `status` waits
  // for a pause.
  return (
    <p className="tovuDesktopSettingsNotice" role={alert ? 'alert' : 'status'}>
      {children}
    </p>
  )
}

export function Choices({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className="tovuDesktopSettingsChoices" role="radiogroup" aria-label={label}>
      {children}
    </div>
  )
}

interface ChoiceProps {
  title: string
  body: string
  badge?: string
  status?: string
  selected: boolean
  /** Choosing it again is a retry. */
  reselectable?: boolean
  disabled: boolean
  /** Controls at the card's end. */
  children?: ReactNode
  onChoose(): void
}

export function Choice({
  title,
  body,
  badge,
  status,
  selected,
  reselectable,
  disabled,
  children,
  onChoose,
}: ChoiceProps) {
  // A selected card does nothing unless it is reselectable. With `selected` and `reselectable`
  // both true and `disabled` false, it can be chosen again.
  const actionable = !disabled && (!selected || reselectable)
  // A div has no native disabled state, so clicks and keys still arrive on an inert card and are
  // dropped here.
  const choose = () => actionable && onChoose()
  function onKeyDown(event: KeyboardEvent): void {
    // Keys pressed on a button inside the card bubble up to it. Without the target check, Enter on
    // that button would choose the card as well.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    // Space would otherwise scroll the page.
    event.preventDefault()
    choose()
  }
  return (
    // biome-ignore lint/a11y/useSemanticElements: arrow keys choose among native radios, and here a choice restarts
    <div
      className="tovuDesktopSettingsChoice"
      role="radio"
      aria-checked={selected}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? -1 : 0}
      data-selected={selected || undefined}
      data-actionable={actionable || undefined}
      onClick={choose}
      onKeyDown={onKeyDown}
    >
      <div className="tovuDesktopSettingsText">
        <strong>
          <span>{title}</span>
          {badge && <span className="tovuDesktopSettingsBadge">{badge}</span>}
          {status && (
            <span className="tovuDesktopSettingsBadge" data-status>
              {status}
            </span>
          )}
        </strong>
        <small>{body}</small>
      </div>
      {children}
    </div>
  )
}

export function ToggleRow({
  label,
  checked,
  disabled,
  onChange,
}: {
  label: string
  checked: boolean
  disabled: boolean
  onChange(checked: boolean): void
}) {
  // A generated id ties the switch to its label, so rows need no unique name.
  const id = useId()
  return (
    <div className="tovuDesktopSettingsRow">
      <span id={id}>{label}</span>
      <button
        type="button"
        className="tovuDesktopSettingsSwitch"
        role="switch"
        aria-labelledby={id}
        aria-checked={checked}
        disabled={disabled}
        onClick={() => onChange(!checked)}
      />
    </div>
  )
}
