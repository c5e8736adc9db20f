import type {} from '@tarnel-ai/korvel'

declare module '@tarnel-ai/korvel' {
  interface Services {
    attachments: Attachments
  }
}

export type ImageMediaType = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/gif'

/** Opaque: only the store that gave it out knows what it means. */
export type AttachmentId = string & { readonly __brand: 'AttachmentId' }

export function AttachmentId(id: string): AttachmentId {
  return id as AttachmentId
}

export interface ImageAttachmentRef {
  readonly attachmentId: AttachmentId
  readonly mediaType: ImageMediaType
  readonly bytes: number
  readonly width: number
  readonly height: number
  readonly name?: string
}

export interface ImageInput {
  readonly data: Uint8Array
  readonly mediaType: ImageMediaType
  readonly name?: string
}

export interface Attachments {
  /** Rejects bytes that are no image of the given type. */
  saveImage(image: ImageInput): Promise<ImageAttachmentRef>
  readImage(reference: { readonly attachmentId: string }): Promise<Uint8Array>
}
