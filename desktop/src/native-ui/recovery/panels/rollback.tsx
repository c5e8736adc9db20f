/*
 * Shows one card for each checkpoint slot in the snapshot, in the order given. An empty slot gets
 * a bare card; a filled one gets its facts and links to open it or preview a rollback. Both links
 * name the slot by its id, and the rollback link asks for a preview first.
 */
import { CircleDashed, FolderOpen, History, Undo2 } from 'lucide-react'
import type { DesktopStartupRecoveryCheckpoint } from '../../../contracts/recovery.ts'
import { checkpointSlotLabel, checkpointTime } from '../../../contracts/recovery-texts.ts'
import { Alert } from '../../shared/kit/alert.tsx'
import { Badge } from '../../shared/kit/badge.tsx'
import { formatCheckpointSize, formatCount } from '../figures.ts'
import { ActionLink, ActionRow, type PanelProps, ToolCard } from '../parts.tsx'

export function RollbackPanel({ state, copy }: PanelProps) {
  if (!state.snapshot) {
    return (
      <Alert variant="destructive" title={copy.checkpoints}>
        {copy.checkpointsUnavailable}
      </Alert>
    )
  }
  // An empty checkpoint list renders nothing at all; the alert above is just for a missing
  // snapshot.
  return state.snapshot.checkpoints.map((slot) => (
    <SlotCard key={slot.slotId} slot={slot} state={state} copy={copy} />
  ))
}

function SlotCard({
  slot,
  state: { locale },
  copy,
}: PanelProps & { readonly slot: DesktopStartupRecoveryCheckpoint }) {
  // The version and the file count have defaults, so their facts show even when unset, as the
  // unknown text and a count of 0. The plugin count and the size stay undefined and are then left
  // out.
  const { slotId: id, capturedAt, appVersion = copy.unknown, pluginCount, fileCount = 0, totalBytes } = slot
  const title = checkpointSlotLabel(locale, id)
  if (slot.status === 'empty') {
    const badge = <Badge>{copy.emptySlot}</Badge>
    return <ToolCard icon={CircleDashed} title={title} text={copy.noHealthyStartup} aside={badge} />
  }
  // Without a capture time the general rollback text takes its place. The checks against undefined
  // below let a real zero through: totalBytes of 0 shows as "0 B" and does not vanish.
  return (
    <ToolCard
      icon={History}
      title={title}
      text={capturedAt ? checkpointTime(locale, capturedAt) : copy.rollbackBody}
      aside={<Badge variant="success">{copy.availableSlot}</Badge>}
    >
      <dl className="grid grid-cols-4 gap-3 rounded-lg bg-muted px-3 py-2.5">
        <Fact label={copy.desktopVersion} value={appVersion} />
        {pluginCount !== undefined && (
          <Fact label={copy.pluginCount} value={formatCount(pluginCount, locale)} />
        )}
        <Fact label={copy.configurationFileCount} value={formatCount(fileCount, locale)} />
        {totalBytes !== undefined && (
          <Fact label={copy.checkpointSize} value={formatCheckpointSize(totalBytes, locale)} />
        )}
      </dl>
      <ActionRow>
        <ActionLink to={{ action: 'open-checkpoint', id }} icon={FolderOpen}>
          {copy.openCheckpoint}
        </ActionLink>
        <ActionLink to={{ action: 'preview-checkpoint', id }} icon={Undo2} variant="default">
          {copy.rollbackCheckpoint}
        </ActionLink>
      </ActionRow>
    </ToolCard>
  )
}

/**
 * min-w-0 lets the grid cell become narrower than its text, which truncate needs to cut a long
 * version string.
 */
function Fact({ label, value }: { readonly label: string; readonly value: string }) {
  return (
    <div className="min-w-0">
      <dt className="text-xs text-muted-foreground">{label}</dt>
      <dd className="truncate font-medium tabular-nums">{value}</dd>
    </div>
  )
}
