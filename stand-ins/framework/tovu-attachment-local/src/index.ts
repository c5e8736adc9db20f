/*
 * Keeps images as files in the attachments folder and hands their bytes back by id. A save
 * measures the bytes before anything else, so data without a readable header throws and leaves
 * nothing on disk. Only then are they hashed and written.
 */
import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { writeFileAtomic } from '@tarnel-ai/tovu-atomic-write'
import { AttachmentId } from '@tarnel-ai/tovu-attachment'
import { homeOf } from '@tarnel-ai/tovu-settings-file'
import v, { type Infer } from '@tarnel-ai/vettle'
import { measureImage } from './measure.ts'

export const name = 'attachment-local'
export const Config = v.object({ tovuHome: v.string().optional() })

/** Each image is one file, named by the hash of its bytes. */
export function apply(ctx: Context, config: Infer<typeof Config>): void {
  const folder = join(homeOf(ctx, config.tovuHome), 'attachments')
  ctx.provide('attachments', {
    async saveImage({ data, mediaType, name }) {
      const size = measureImage(data, mediaType)
      // Equal bytes give the same id, so saving an image twice replaces one file with the same
      // content.
      const attachmentId = AttachmentId(createHash('sha256').update(data).digest('hex'))
      await writeFileAtomic(join(folder, attachmentId), data, { mode: 0o600, dirMode: 0o700 })
      return { attachmentId, mediaType, bytes: data.length, ...size, ...(name !== undefined && { name }) }
    },
    async readImage({ attachmentId }) {
      // The id becomes part of a path, so anything but 64 lowercase hex digits throws before the
      // disk is touched.
      if (!/^[0-9a-f]{64}$/.test(attachmentId)) throw new Error('invalid attachment id')
      return await readFile(join(folder, attachmentId))
    },
  })
}
