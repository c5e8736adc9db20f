/*
 * Tells whether a file or a buffer has the outer form of a Windows executable: `MZ` at the start,
 * and the PE signature at the offset that the header gives. `imageFault` makes the checks through
 * a `ByteReader`, so a file is read in a few short pieces and a buffer is only sliced. Nothing
 * after the signature is examined.
 */
import { closeSync, openSync, readSync, statSync } from 'node:fs'

const DOS_HEADER_SIZE = 64
const SIGNATURE_OFFSET_FIELD = 0x3c
const SIGNATURE = Buffer.from('PE\0\0')
/**
 * 64 + 4 = 68 bytes.
 */
const SMALLEST_IMAGE = DOS_HEADER_SIZE + SIGNATURE.length

/** Gives the bytes at a position; fewer than were asked for where the image ends. */
type ByteReader = (position: number, length: number) => Buffer

export function assertPortableExecutable(path: string, label: string): void {
  const stats = statSync(path)
  if (!stats.isFile() || stats.size < SMALLEST_IMAGE) {
    throw new Error(`${label} is not a non-empty regular file: ${path}`)
  }
  const fault = readingFile(path, (read) => imageFault(stats.size, read))
  if (fault) throw new Error(`${label} ${fault}: ${path}`)
}

export function assertPortableExecutableBuffer(bytes: Buffer, label: string, source: string): void {
  const fault = imageFault(bytes.length, (position, length) => bytes.subarray(position, position + length))
  if (fault) throw new Error(`${label} ${fault}: ${source}`)
}

/** Whether the file so much as begins like a Windows executable. */
export function hasDosMagic(path: string): boolean {
  return readingFile(path, beginsWithDosMagic)
}

/**
 * Returns a phrase that the callers put between label and path, or undefined when no fault is
 * found.
 */
function imageFault(size: number, read: ByteReader): string | undefined {
  const header = read(0, DOS_HEADER_SIZE)
  // The length must be known first: reading the offset from a shorter header would throw a
  // RangeError.
  if (size < SMALLEST_IMAGE || header.length < DOS_HEADER_SIZE || !beginsWithDosMagic(read)) {
    return 'does not have a Windows PE header'
  }
  const offset = header.readUInt32LE(SIGNATURE_OFFSET_FIELD)
  // The whole signature must fit: in an image of 132 bytes, offset 128 passes and 129 does not.
  if (offset > size - SIGNATURE.length) return 'has an invalid Windows PE offset'
  if (!read(offset, SIGNATURE.length).equals(SIGNATURE)) return 'does not have a Windows PE signature'
  return undefined
}

function beginsWithDosMagic(read: ByteReader): boolean {
  return read(0, 2).toString('latin1') === 'MZ'
}

function readingFile<T>(path: string, use: (read: ByteReader) => T): T {
  const file = openSync(path, 'r')
  try {
    return use((position, length) => {
      const bytes = Buffer.alloc(length)
      // Cut to the bytes really read, so the zero padding never passes for content.
      return bytes.subarray(0, readSync(file, bytes, 0, length, position))
    })
  } finally {
    closeSync(file)
  }
}
