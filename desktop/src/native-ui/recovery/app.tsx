/*
 * Lays out the recovery page from one view model: a terminal link, the reason card, a tab strip
 * with a panel for each tab, and a footer with restart and quit. State and copy flow down as
 * props, and the user's choices leave as links built from actions. The open tab is held by
 * Tabs.Root, with state.activeTab as its starting value. The busy flag dims the page, takes
 * pointer input off it and puts the working text in the footer.
 */
import { Tabs } from '@base-ui/react/tabs'
import { LoaderCircle, Power, RotateCw, SquareTerminal } from 'lucide-react'
import type { ComponentType } from 'react'
import { DESKTOP_RECOVERY_TABS, type DesktopRecoveryTab } from '../../contracts/recovery.ts'
import { desktopFrameIsVisible } from '../shared/frame.tsx'
import { classNames } from '../shared/kit/class-names.ts'
import { ScrollArea } from '../shared/kit/scroll-area.tsx'
import { RecoveryActionFooter } from '../shared/recovery-actions.tsx'
import { RecoveryNoticeSurface } from '../shared/recovery-notice.tsx'
import { DataManagementPanel } from './panels/data.tsx'
import { DiagnosticsPanel } from './panels/diagnostics.tsx'
import { PluginsPanel } from './panels/plugins.tsx'
import { ProfilesPanel } from './panels/profiles.tsx'
import { QuickRecoveryPanel } from './panels/quick.tsx'
import { RollbackPanel } from './panels/rollback.tsx'
import { ActionLink, type PanelProps } from './parts.tsx'
import { ReasonCard } from './reason-card.tsx'
import { TAB_ICONS } from './tab-icons.ts'

/**
 * The Record type demands a panel for each tab in the contract, so adding a tab there without one
 * here fails to compile.
 */
const PANELS: Record<DesktopRecoveryTab, ComponentType<PanelProps>> = {
  quick: QuickRecoveryPanel,
  plugins: PluginsPanel,
  rollback: RollbackPanel,
  profiles: ProfilesPanel,
  data: DataManagementPanel,
  diagnostics: DiagnosticsPanel,
}

/**
 * The terminal link stands outside main, so the busy styling of main does not reach it and it has
 * to apply its own.
 */
export function RecoveryApp(props: PanelProps) {
  const { state, copy } = props
  return (
    <>
      <RecoveryTerminalAction {...props} />
      <main
        aria-busy={state.busy}
        className={classNames(
          'tovuNativeContent flex h-full flex-col gap-4 px-5 pb-5 text-sm select-none',
          state.busy && 'pointer-events-none opacity-70',
        )}
      >
        <h1 className="sr-only">{copy.title}</h1>
        <ReasonCard {...props} />
        <RecoveryTabs {...props} />
        <RecoveryActionFooter
          leading={
            state.busy && (
              <span role="status" className="flex items-center gap-2">
                <LoaderCircle className="size-4 animate-spin" />
                {copy.working}
              </span>
            )
          }
        >
          <ActionLink
            to={{ action: 'restart' }}
            icon={RotateCw}
            variant={state.restartReady ? 'default' : 'outline'}
          >
            {copy.restart}
          </ActionLink>
          <ActionLink to={{ action: 'quit' }} icon={Power}>
            {copy.quit}
          </ActionLink>
        </RecoveryActionFooter>
      </main>
      <RecoveryNoticeSurface notice={state.notice} />
    </>
  )
}

/**
 * DESKTOP_RECOVERY_TABS drives both the strip and the panels, and the tab name is the value that
 * pairs them, so the two cannot get out of step.
 */
function RecoveryTabs({ state, copy }: PanelProps) {
  // defaultValue sets the starting tab only. After that the user's clicks decide, and a changed
  // state.activeTab would not move the tab while this stays mounted.
  return (
    <Tabs.Root defaultValue={state.activeTab} className="flex min-h-0 flex-1 flex-col gap-3">
      <Tabs.List className="flex shrink-0 overflow-x-auto rounded-lg bg-secondary p-0.75 [scrollbar-color:var(--ring)_transparent] [scrollbar-width:thin]">
        {DESKTOP_RECOVERY_TABS.map((tab) => {
          const Icon = TAB_ICONS[tab]
          return (
            <Tabs.Tab
              key={tab}
              value={tab}
              className={classNames(
                'flex h-7.5 shrink-0 grow items-center justify-center gap-1.5 rounded-md px-2 text-[13px] font-medium',
                'text-muted-foreground -outline-offset-2 hover:text-foreground focus-visible:outline-2',
                'data-active:bg-background data-active:text-foreground data-active:shadow-sm',
              )}
            >
              <Icon className="size-3.5" />
              {copy.tabs[tab]}
            </Tabs.Tab>
          )
        })}
      </Tabs.List>
      {DESKTOP_RECOVERY_TABS.map((tab) => {
        // Without keepMounted, a panel is in the tree just while its tab is open. React state
        // inside a panel is lost on a tab change, so anything that must last has to live
        // elsewhere.
        const Panel = PANELS[tab]
        return (
          <Tabs.Panel key={tab} value={tab} tabIndex={-1} className="min-h-0 flex-1 outline-none">
            <ScrollArea className="h-full">
              <div className="flex flex-col gap-3">
                <Panel state={state} copy={copy} />
              </div>
            </ScrollArea>
          </Tabs.Panel>
        )
      })}
    </Tabs.Root>
  )
}

/** Lives in the frame row, opposite the system's window controls. A window with a native title bar has none. */
function RecoveryTerminalAction({ state, copy }: PanelProps) {
  // The platform comes from the page address, as does the frame flag, so both are fixed for as
  // long as this page is loaded.
  const platform = new URLSearchParams(location.search).get('platform')
  const framed = desktopFrameIsVisible(location.search) && (platform === 'win32' || platform === 'darwin')
  // With the terminal available and frame=true, win32 puts the link at the left and darwin at the
  // right, while linux gets none. The link has a fixed position in the frame row, so without that
  // row it would lie over the page content.
  if (!state.terminalAvailable || !framed) return null
  return (
    <ActionLink
      to={{ action: 'open-terminal' }}
      icon={SquareTerminal}
      className={classNames(
        'fixed top-1 z-1001 h-7! rounded-full! text-xs!',
        platform === 'win32' ? 'left-3' : 'right-3',
        state.busy && 'pointer-events-none opacity-60',
      )}
    >
      {copy.openTerminal}
    </ActionLink>
  )
}
