/** The tool's name on the wire, which is also the key of its view. */
export const GENERATED_IMAGE_TOOL_NAME = 'generate_image'

export const IMAGE_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const
