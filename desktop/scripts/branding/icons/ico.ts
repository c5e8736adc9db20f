// The ICO container and its uncompressed frames. All integers are little-endian.

export interface IcoFrame {
  readonly size: number
  readonly payload: Buffer
}

const FILE_HEADER_BYTES = 6
const ENTRY_BYTES = 16
const DIB_HEADER_BYTES = 40
const BITS_PER_PIXEL = 32

/** Top-down RGBA becomes bottom-up BGRA, followed by a mask that marks the fully transparent pixels. */
export function encodeDibFrame(rgba: Buffer, size: number): Buffer {
  const colors = Buffer.alloc(4 * size * size)
  const maskRowBytes = 4 * Math.ceil(size / 32)
  const mask = Buffer.alloc(maskRowBytes * size)
  for (let row = 0; row < size; row++) {
    for (let x = 0; x < size; x++) {
      const pixel = rgba.readUInt32BE(4 * ((size - 1 - row) * size + x))
      const alpha = pixel & 0xff
      const offset = 4 * (row * size + x)
      colors.writeUIntLE(pixel >>> 8, offset, 3)
      colors.writeUInt8(alpha, offset + 3)
      const maskByte = row * maskRowBytes + (x >> 3)
      if (alpha === 0) mask.writeUInt8(mask.readUInt8(maskByte) | (0x80 >> (x % 8)), maskByte)
    }
  }

  const header = Buffer.alloc(DIB_HEADER_BYTES)
  header.writeUInt32LE(DIB_HEADER_BYTES, 0)
  header.writeInt32LE(size, 4)
  header.writeInt32LE(2 * size, 8) // The colour rows and the mask rows together.
  header.writeUInt16LE(1, 12) // Planes.
  header.writeUInt16LE(BITS_PER_PIXEL, 14)
  header.writeUInt32LE(colors.length, 20)
  return Buffer.concat([header, colors, mask])
}

export function encodeIco(frames: readonly IcoFrame[]): Buffer {
  const header = Buffer.alloc(FILE_HEADER_BYTES)
  header.writeUInt16LE(1, 2) // An icon, as opposed to a cursor.
  header.writeUInt16LE(frames.length, 4)

  let offset = FILE_HEADER_BYTES + ENTRY_BYTES * frames.length
  const entries = frames.map(({ size, payload }) => {
    const entry = Buffer.alloc(ENTRY_BYTES)
    entry.fill(size % 256, 0, 2) // Width and height have one byte each, in which 0 means 256.
    entry.writeUInt16LE(1, 4) // Planes.
    entry.writeUInt16LE(BITS_PER_PIXEL, 6)
    entry.writeUInt32LE(payload.length, 8)
    entry.writeUInt32LE(offset, 12)
    offset += payload.length
    return entry
  })
  return Buffer.concat([header, ...entries, ...frames.map((frame) => frame.payload)])
}
