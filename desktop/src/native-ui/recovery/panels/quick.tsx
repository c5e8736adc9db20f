/*
 * Gives short guides to the other tabs around one real action, entering safe mode. The guide cards
 * carry text but no links, and they take their icons from TAB_ICONS so that each matches the tab
 * it describes.
 */
import { ShieldCheck, TriangleAlert } from 'lucide-react'
import { ActionLink, ActionRow, type PanelProps, ToolCard } from '../parts.tsx'
import { TAB_ICONS } from '../tab-icons.ts'

export function QuickRecoveryPanel({ state, copy }: PanelProps) {
  return (
    <>
      <ToolCard icon={TAB_ICONS.quick} title={copy.quickRecovery} text={copy.quickRecoveryBody} />
      <SafeModePanel state={state} copy={copy} />
      <ToolCard icon={TAB_ICONS.plugins} title={copy.plugins} text={copy.pluginGuideBody} />
      <ToolCard icon={TAB_ICONS.rollback} title={copy.tabs.rollback} text={copy.rollbackGuideBody} />
      <ToolCard icon={TAB_ICONS.profiles} title={copy.tabs.profiles} text={copy.profileSwitchGuideBody} />
      <ToolCard icon={TAB_ICONS.data} title={copy.tabs.data} text={copy.dataGuideBody} />
      <ToolCard icon={TAB_ICONS.diagnostics} title={copy.tabs.diagnostics} text={copy.diagnosticsGuideBody} />
    </>
  )
}

function SafeModePanel({ state, copy }: PanelProps) {
  // Active is tested before available, so a state with both set shows the active text and no link
  // to enter again.
  if (state.safeModeActive)
    return <ToolCard icon={ShieldCheck} title={copy.safeMode} text={copy.safeModeActiveBody} />
  // Safe mode that is not available still gets its card, with a warning in place of the link, so
  // the user sees why there is nothing to press.
  return (
    <ToolCard icon={ShieldCheck} title={copy.safeMode} text={copy.safeModeBody}>
      {state.safeModeAvailable ? (
        <ActionRow>
          <ActionLink to={{ action: 'enter-safe-mode' }} icon={ShieldCheck} variant="default">
            {copy.enterSafeMode}
          </ActionLink>
        </ActionRow>
      ) : (
        <p className="flex gap-2 pl-12 text-amber-700 dark:text-amber-400">
          <TriangleAlert className="mt-0.5 size-4 shrink-0" />
          {copy.safeModeUnavailable}
        </p>
      )}
    </ToolCard>
  )
}
