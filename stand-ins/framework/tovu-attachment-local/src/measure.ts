/*
 * Reads width and height out of an image's header without decoding any pixels. The stated media
 * type picks a reader, which checks the signature and gives a size or undefined. A missing size, a
 * zero side and a header that is cut short all end in the same error.
 */
import type { ImageMediaType } from '@tarnel-ai/tovu-attachment'

type Size = readonly [width: number, height: number]

const READERS: Record<ImageMediaType, (bytes: Buffer) => Size | undefined> = {
  'image/png': (bytes) =>
    holds(bytes, 0, '\x89PNG') ? [bytes.readUInt32BE(16), bytes.readUInt32BE(20)] : undefined,
  'image/gif': (bytes) =>
    holds(bytes, 0, 'GIF8') ? [bytes.readUInt16LE(6), bytes.readUInt16LE(8)] : undefined,
  'image/jpeg': jpegSize,
  'image/webp': webpSize,
}

/** The size in pixels that the image's header states. */
export function measureImage(data: Uint8Array, mediaType: ImageMediaType): { width: number; height: number } {
  try {
    const [width, height] = READERS[mediaType](Buffer.from(data)) ?? []
    if (width && height) return { width, height }
  } catch (cause) {
    // A header that is cut short.
    if (!(cause instanceof RangeError)) throw cause
  }
  throw new Error(`the bytes are no valid ${mediaType} image`)
}

function holds(bytes: Buffer, offset: number, text: string): boolean {
  // In latin1 each byte is one character, so '\x89' matches the byte 0x89.
  return bytes.toString('latin1', offset, offset + text.length) === text
}

function jpegSize(bytes: Buffer): Size | undefined {
  if (!holds(bytes, 0, '\xff\xd8')) return undefined
  // A segment's length counts its own two bytes but not the marker's: a segment at 2 with length
  // 16 puts the next at 20.
  for (let at = 2; bytes[at] === 0xff; at += 2 + bytes.readUInt16BE(at + 2)) {
    const marker = bytes.readUInt8(at + 1)
    const startsFrame = marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker)
    if (startsFrame) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)]
  }
  return undefined
}

function webpSize(bytes: Buffer): Size | undefined {
  if (holds(bytes, 8, 'WEBPVP8X')) return [bytes.readUIntLE(24, 3) + 1, bytes.readUIntLE(27, 3) + 1]
  if (holds(bytes, 8, 'WEBPVP8 ')) return [bytes.readUInt16LE(26) & 0x3fff, bytes.readUInt16LE(28) & 0x3fff]
  if (!holds(bytes, 8, 'WEBPVP8L')) return undefined
  const bits = bytes.readUInt32LE(21)
  // Each side is stored minus one in 14 bits, so 29 means 30.
  return [(bits & 0x3fff) + 1, ((bits >> 14) & 0x3fff) + 1]
}
