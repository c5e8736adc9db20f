// Finds the frames of a Zstandard file (RFC 8878) without decoding them.

const MAGIC = 0xfd2fb528
const RESERVED_BITS = 0x18
const SINGLE_SEGMENT = 0x20
const CHECKSUM = 0x04
const RUN_LENGTH_BLOCK = 1
const RESERVED_BLOCK = 3

/** Where the first frame ends; nothing unless the whole file is a clean run of complete frames. */
export function firstFrameEnd(file: Buffer): number | undefined {
  const first = frameEnd(file, 0)
  let offset = first
  while (offset !== undefined && offset < file.length) offset = frameEnd(file, offset)
  return offset === file.length ? first : undefined
}

/** Lies beyond the file when the frame is cut short; nothing where no frame begins. */
export function frameEnd(file: Buffer, start: number): number | undefined {
  if (start + 5 > file.length || file.readUInt32LE(start) !== MAGIC) return undefined
  const descriptor = file.readUInt8(start + 4)
  if (descriptor & RESERVED_BITS) return undefined
  let offset = start + 5 + headerFieldBytes(descriptor)
  while (offset + 3 <= file.length) {
    const header = file.readUIntLE(offset, 3)
    const type = (header >> 1) & 3
    if (type === RESERVED_BLOCK) return undefined
    offset += 3 + (type === RUN_LENGTH_BLOCK ? 1 : header >> 3)
    const isLast = header & 1
    if (isLast) return offset + (descriptor & CHECKSUM ? 4 : 0)
  }
  return Infinity
}

function headerFieldBytes(descriptor: number): number {
  const singleSegment = descriptor & SINGLE_SEGMENT ? 1 : 0
  const dictionaryFlag = descriptor & 3
  const sizeFlag = descriptor >> 6
  const window = 1 - singleSegment
  const dictionary = dictionaryFlag === 3 ? 4 : dictionaryFlag
  const contentSize = sizeFlag === 0 ? singleSegment : 2 ** sizeFlag
  return window + dictionary + contentSize
}
