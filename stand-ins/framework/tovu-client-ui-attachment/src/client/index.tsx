/*
 * Fills the slot for a tool call's images. Each picture asks the loader it is given for an address
 * and is drawn without one until that arrives.
 */
import type { ImageAttachmentRef } from '@tarnel-ai/tovu-api-remotes/client'
import type { ImageLoader } from '@tarnel-ai/tovu-client-ui-conversation/client'
import type { SlotProps } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { useEffect, useState } from 'react'

function Picture({ image, loadImage }: { image: ImageAttachmentRef; loadImage: ImageLoader }) {
  const [address, setAddress] = useState<string>()
  // React would take a returned promise for a cleanup function, hence void. A failed load is
  // logged and leaves the alternative text.
  useEffect(() => void loadImage(image).then(setAddress, console.warn), [image, loadImage])
  return (
    <img src={address} alt={image.name ?? ''} style={{ maxWidth: 240, maxHeight: 240, borderRadius: 8 }} />
  )
}

function Pictures({ images, loadImage }: SlotProps<'tool.call.images'>) {
  return images.map((image) => <Picture key={image.attachmentId} image={image} loadImage={loadImage} />)
}

export const inject = ['slots']

export function apply({ slots }: ClientContext): void {
  slots.inject('tool.call.images', () => slots.register({ name: 'tool.call.images' }, Pictures))
}
