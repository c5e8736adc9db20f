/*
 * Draws the launcher's buttons in one of two forms, icons for the title bar or text for the
 * settings, and runs their actions through the api. The run function makes a click handler for an
 * action and records it in the component's state, from which the disabled buttons, the progress
 * labels and the error text all follow. Success shows no message; a failure stays visible until
 * the next action starts or the component goes.
 */
import { ChevronDown, type LucideIcon, RotateCw, SquareTerminal, Wrench } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { useFocusKeeper } from '../page/focus.ts'
import type { DesktopSettingsLocaleKey, DesktopSettingsTranslate } from '../settings/texts.ts'
import { ActionMenu } from './action-menu.tsx'
import { DesktopDeveloperMenuItems, DesktopRestartMenuItems } from './menu-items.tsx'

export interface DesktopNativeActionsApi {
  openTerminal(): Promise<unknown>
  restart(): Promise<unknown>
  restartToRecovery(): Promise<unknown>
  reloadRenderer(): Promise<unknown>
  toggleDeveloperTools(): Promise<unknown>
  /**
   * Optional: without it the settings placement leaves the button out. The title bar has no such
   * button in either case.
   */
  exportDiagnostics?(): Promise<unknown>
}

export interface DesktopNativeActionsProps {
  readonly api: DesktopNativeActionsApi
  readonly t: DesktopSettingsTranslate
  readonly placement: 'settings' | 'titlebar'
}

type Action = keyof DesktopNativeActionsApi
type MenuName = 'restart' | 'developer'

/**
 * The Record type makes the compiler demand a text for each action that is added to the api. Both
 * kinds of restart share one text.
 */
const FAILURE_TEXTS: Record<Action, DesktopSettingsLocaleKey> = {
  openTerminal: 'openTerminalError',
  restart: 'restartDesktopError',
  restartToRecovery: 'restartDesktopError',
  reloadRenderer: 'reloadRendererError',
  toggleDeveloperTools: 'toggleDeveloperToolsError',
  exportDiagnostics: 'exportDiagnosticsError',
}

/** The buttons that the launcher serves. One action runs at a time, and its effect is its only feedback. */
export function DesktopNativeActions({ api, t, placement }: DesktopNativeActionsProps) {
  const [running, setRunning] = useState<Action>()
  const [failed, setFailed] = useState<Action>()
  const [openMenu, setOpenMenu] = useState<MenuName>()
  // One action at a time holds because this value disables the buttons and menu entries; run
  // itself doesn't check it. A new control has to take it too.
  const busy = running !== undefined
  const keepFocus = useFocusKeeper(busy)

  const run = (action: Action) => async () => {
    // Called before the state changes, which disable the pressed button and remove an open menu
    // together with its focused entry.
    keepFocus()
    setRunning(action)
    setFailed(undefined)
    setOpenMenu(undefined)
    try {
      // The optional call is there for exportDiagnostics; when it is absent, the await ends at
      // once and counts as success.
      await api[action]?.()
    } catch {
      // The reason for the failure is dropped, and only the action is kept, to look up its text in
      // FAILURE_TEXTS.
      setFailed(action)
    } finally {
      setRunning(undefined)
    }
  }

  // Both menus share one state value, so at most one is open. Going from one toggle to the other,
  // the mousedown closes the first menu and the click then opens the second.
  const menu = (name: MenuName) => ({
    open: openMenu === name,
    onOpenChange: (open: boolean) => setOpenMenu(open ? name : undefined),
  })
  const textButton = (children: ReactNode) => ({
    className: 'tovuDesktopSettingsHeaderButton',
    disabled: busy,
    children,
  })
  // The icon is hidden from assistive technology, so the aria-label gives the button its name.
  const iconButton = (Icon: LucideIcon, text: DesktopSettingsLocaleKey) => ({
    className: 'tovuDesktopTitlebarIconButton',
    disabled: busy,
    title: t(text),
    'aria-label': t(text),
    children: <Icon aria-hidden="true" size={15} />,
  })

  // The label of the toggle covers both kinds of restart but not a reload, which only disables the
  // button.
  const restarting = running === 'restart' || running === 'restartToRecovery'
  const restartItems = (
    <DesktopRestartMenuItems
      busy={busy}
      t={t}
      onReload={run('reloadRenderer')}
      onRestart={run('restart')}
      onRestartToRecovery={run('restartToRecovery')}
    />
  )

  return (
    <div className="tovuDesktopNativeActions" data-placement={placement}>
      {failed && (
        <span role="alert" className="tovuDesktopNativeActionError">
          {t(FAILURE_TEXTS[failed])}
        </span>
      )}
      {placement === 'titlebar' ? (
        <>
          <button
            type="button"
            onClick={run('openTerminal')}
            {...iconButton(SquareTerminal, 'openTerminal')}
          />
          <ActionMenu {...menu('restart')} toggle={iconButton(RotateCw, 'restartOptions')}>
            {restartItems}
          </ActionMenu>
          <ActionMenu {...menu('developer')} toggle={iconButton(Wrench, 'developerOptions')}>
            <DesktopDeveloperMenuItems
              busy={busy}
              t={t}
              onToggleDeveloperTools={run('toggleDeveloperTools')}
            />
          </ActionMenu>
        </>
      ) : (
        <>
          {api.exportDiagnostics && (
            <button
              type="button"
              onClick={run('exportDiagnostics')}
              {...textButton(
                t(running === 'exportDiagnostics' ? 'exportingDiagnostics' : 'exportDiagnostics'),
              )}
            />
          )}
          <button
            type="button"
            onClick={run('openTerminal')}
            {...textButton(t(running === 'openTerminal' ? 'openingTerminal' : 'openTerminal'))}
          />
          <ActionMenu
            {...menu('restart')}
            toggle={textButton(
              <>
                {t(restarting ? 'restartingDesktop' : 'restartDesktop')}
                <ChevronDown aria-hidden="true" size={14} />
              </>,
            )}
          >
            {restartItems}
          </ActionMenu>
        </>
      )}
    </div>
  )
}
