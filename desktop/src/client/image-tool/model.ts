/*
 * Turns a tool call's block into what the image row shows. Parts that are not records are dropped
 * first, then texts and images are picked out separately, each in its original order. Images pass
 * through `imageAttachmentReference`, which is strict about every field it copies.
 */
import type { ImageAttachmentRef } from '@tarnel-ai/tovu-api-remotes/client'
import { IMAGE_MEDIA_TYPES } from '../../contracts/generated-image.ts'
import { isOneOf, isRecord } from '../../contracts/records.ts'

export interface GeneratedImageModel {
  readonly images: readonly ImageAttachmentRef[]
  readonly text: string | undefined
  readonly failed: boolean
}

/** A running call has no `kind` yet. A result's parts come from the session's log, so they are checked. */
type ToolCallBlock = { name: string } | { kind: string; content: readonly unknown[]; isError: boolean }

/** A malformed image part is left out on its own; the rest of the result still shows. */
export function generatedImageModel(block: ToolCallBlock): GeneratedImageModel {
  if (!('kind' in block)) return { images: [], text: undefined, failed: false }
  const parts = block.content.filter(isRecord)
  // An empty string is falsy and becomes `[]`, which `flatMap` removes: 'one', '' and 'two' join
  // to 'one\ntwo' with no blank line.
  const texts = parts.flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' && text) || [])
  const images = parts.flatMap(
    ({ type, attachment }) => (type === 'image' && imageAttachmentReference(attachment)) || [],
  )
  return { images, text: texts.join('\n') || undefined, failed: block.isError }
}

export function imageAttachmentReference(value: unknown): ImageAttachmentRef | undefined {
  if (!isRecord(value)) return undefined
  const { attachmentId, mediaType, bytes, name } = value
  const size = dimensions(value)
  const originalDimensions = dimensions(value.originalDimensions)
  if (typeof attachmentId !== 'string' || !attachmentId || !isOneOf(IMAGE_MEDIA_TYPES, mediaType))
    return undefined
  if (!isCount(bytes) || !size || (name !== undefined && typeof name !== 'string')) return undefined
  // Leaving out the original size is fine, but a malformed one rejects the whole reference.
  if (value.originalDimensions !== undefined && !originalDimensions) return undefined
  // Built field by field, so unknown properties never reach the view.
  return {
    attachmentId,
    mediaType,
    bytes,
    ...size,
    ...(name !== undefined && { name }),
    ...(originalDimensions && { originalDimensions }),
  }
}

function dimensions(value: unknown): { width: number; height: number } | undefined {
  return isRecord(value) && isCount(value.width) && isCount(value.height)
    ? { width: value.width, height: value.height }
    : undefined
}

/**
 * Zero, fractions, NaN and numeric strings all fail.
 */
function isCount(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value > 0
}
