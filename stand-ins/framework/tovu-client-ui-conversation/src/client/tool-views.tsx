/*
 * Draws what a tool call returned: text parts join into one paragraph, while image parts go to a
 * slot that another occupant fills.
 */
import type { ToolCallBlock } from '@tarnel-ai/tovu-api-remotes/client'
import type { SlotProps } from '@tarnel-ai/tovu-client-ui-renderer/client'

/**
 * A block without `kind` counts as having no content, so the views get an empty list instead of a
 * missing field.
 */
const contentOf = (block: ToolCallBlock) => ('kind' in block ? block.content : [])

/** The view of every tool that has none of its own. */
export function GenericToolView({ block }: { block: ToolCallBlock }) {
  const text = contentOf(block)
    .flatMap((part) => (part.type === 'text' ? part.text : []))
    .join('\n')
  return text ? <p className="tn_toolText">{text}</p> : null
}

export function ReadImageView({ block, loadImage, renderSlot }: SlotProps<'tool.call.toolview'>) {
  const images = contentOf(block).flatMap((part) => (part.type === 'image' ? part.attachment : []))
  return (
    <>
      {renderSlot('tool.call.images', { images, loadImage })}
      <GenericToolView block={block} />
    </>
  )
}
