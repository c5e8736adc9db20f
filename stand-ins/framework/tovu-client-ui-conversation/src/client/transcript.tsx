/*
 * Shows a session's transcript as a live log. A watch on the connection replaces the whole item
 * list with whatever it delivers, and each item is drawn as plain text or as a foldable tool call.
 * Tool calls go to the slot entry keyed by the tool's name, and all of them share one image loader
 * per connection and session.
 */
import type { SessionRow, TranscriptItem } from '@tarnel-ai/tovu-api-remotes/client'
import type { ClientConnection } from '@tarnel-ai/tovu-client-connection/client'
import { Icon, type RenderSlot, type Translate } from '@tarnel-ai/tovu-client-ui-renderer/client'
import { useEffect, useMemo, useState } from 'react'
import type { ImageLoader } from './contract.ts'
import { GenericToolView } from './tool-views.tsx'

interface TranscriptProps {
  session: SessionRow
  /** Folds the tool views away. */
  compact: boolean
  connection: ClientConnection
  renderSlot: RenderSlot
  t: Translate<'conversation'>
}

/**
 * Addresses are kept by attachment id, and only after the call succeeds, so a failed image is
 * asked for again next time. `peek` answers from the same map without a call, and gives undefined
 * until the image has been loaded.
 */
function imageLoader(connection: ClientConnection, sessionId: string): ImageLoader {
  const addresses = new Map<string, string>()
  const load: ImageLoader = async ({ attachmentId }) => {
    const address =
      addresses.get(attachmentId) ?? (await connection.call('sessions.image', { sessionId, attachmentId }))
    addresses.set(attachmentId, address)
    return address
  }
  load.peek = ({ attachmentId }) => addresses.get(attachmentId)
  return load
}

function Item({
  item,
  loadImage,
  compact,
  renderSlot,
  t,
}: TranscriptProps & { item: TranscriptItem; loadImage: ImageLoader }) {
  if (item.type !== 'tool') {
    return (
      <p data-item={item.type} role={item.type === 'failure' ? 'alert' : undefined}>
        {item.text}
      </p>
    )
  }
  const { block, summary } = item
  // Drawn when no entry is registered under this tool's name.
  const fallback = <GenericToolView block={block} />
  return (
    <details data-item="tool" open={!compact}>
      <summary>
        <Icon name="tool" size={15} />
        <strong>{block.name}</strong>
        <span className="tn_clip">{summary}</span>
        {'kind' in block && block.isError && <span className="tn_alert">{t('failed')}</span>}
      </summary>
      <div>{renderSlot('tool.call.toolview', { block, loadImage }, { key: block.name, fallback })}</div>
    </details>
  )
}

export function Transcript(props: TranscriptProps) {
  const { session, connection, t } = props
  const sessionId = session.id
  const [items, setItems] = useState<readonly TranscriptItem[]>([])
  // Memoized so that the loader and its cache outlive a redraw; another session starts with an
  // empty cache.
  const loadImage = useMemo(() => imageLoader(connection, sessionId), [connection, sessionId])
  // `stop` is handed to React as the cleanup, so the old watch ends before one for another session
  // begins, and on unmounting.
  useEffect(
    () => connection.watch('sessions.transcript', { sessionId }, setItems).stop,
    [connection, sessionId],
  )
  return (
    <div className="tn_transcript">
      <div role="log" aria-busy={session.running}>
        {items.map((item, position) => (
          <Item key={position} {...props} item={item} loadImage={loadImage} />
        ))}
        {session.running && <p data-item="progress">{t('working')}</p>}
      </div>
    </div>
  )
}
