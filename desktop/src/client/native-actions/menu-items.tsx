/*
 * Supplies the entries of the restart and developer menus as buttons with the role menuitem, by
 * which ActionMenu finds them for its arrow keys. They hold no state: the caller passes the
 * handlers, and busy disables the entries while an action runs.
 */
import { Bug, LifeBuoy, type LucideIcon, RefreshCw, RotateCw } from 'lucide-react'
import type { DesktopSettingsLocaleKey, DesktopSettingsTranslate } from '../settings/texts.ts'

interface MenuProps {
  readonly busy: boolean
  readonly t: DesktopSettingsTranslate
}

function MenuItem({
  Icon,
  text,
  onSelect,
  busy,
  t,
}: MenuProps & { readonly Icon: LucideIcon; readonly text: DesktopSettingsLocaleKey; onSelect(): void }) {
  return (
    <button
      type="button"
      role="menuitem"
      className="tovuDesktopActionMenuItem"
      disabled={busy}
      onClick={onSelect}
    >
      <Icon aria-hidden="true" size={14} />
      {t(text)}
    </button>
  )
}

/**
 * The rest object carries busy and t unchanged to each entry, so a prop added to MenuProps reaches
 * them without a change here.
 */
export function DesktopRestartMenuItems({
  onReload,
  onRestart,
  onRestartToRecovery,
  ...menu
}: MenuProps & { onReload(): void; onRestart(): void; onRestartToRecovery(): void }) {
  return (
    <>
      <MenuItem {...menu} Icon={RefreshCw} text="reloadRenderer" onSelect={onReload} />
      <MenuItem {...menu} Icon={RotateCw} text="restartDesktop" onSelect={onRestart} />
      <MenuItem {...menu} Icon={LifeBuoy} text="restartToRecovery" onSelect={onRestartToRecovery} />
    </>
  )
}

export function DesktopDeveloperMenuItems({
  onToggleDeveloperTools,
  ...menu
}: MenuProps & { onToggleDeveloperTools(): void }) {
  return <MenuItem {...menu} Icon={Bug} text="toggleDeveloperTools" onSelect={onToggleDeveloperTools} />
}
