// Tells an installer from what else a server may send with status 200, such as a proxy's sign-in page.
import { open } from 'node:fs/promises'
import { retryInBackground } from '../../base/patient-files.ts'
import type { DesktopDownloadPlatform } from '../../contracts/updates.ts'
import { INSTALLER_PATIENCE_MS } from './artifact.ts'
import { UpdateDownloadError } from './errors.ts'

const UDIF_TRAILER_BYTES = 512
const DOS_HEADER_BYTES = 64
const PE_HEADER_POINTER = 0x3c

/** Gives fewer bytes at the end of the file. */
type Read = (position: number, length: number) => Promise<Buffer>

const CONTAINERS = {
  darwin: { name: 'UDIF disk image', matches: isDiskImage },
  win32: { name: 'PE executable', matches: isExecutable },
}

export async function assertInstallerContainer(
  path: string,
  platform: DesktopDownloadPlatform,
): Promise<void> {
  const { name, matches } = CONTAINERS[platform]
  const file = await retryInBackground(() => open(path), INSTALLER_PATIENCE_MS)
  const read: Read = async (position, length) => {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
    // Cuts off the zeros that a short read leaves in the buffer, so that they cannot take part in
    // a comparison.
    return buffer.subarray(0, bytesRead)
  }
  try {
    const stats = await file.stat()
    if (!stats.isFile() || !(await matches(read, stats.size)))
      throw new UpdateDownloadError('invalid-artifact', `The downloaded file is not a ${name}.`)
  } finally {
    // The caller renames or deletes the file next, which Windows can refuse while a handle is
    // open.
    await file.close()
  }
}

async function isDiskImage(read: Read, size: number): Promise<boolean> {
  // The signature opens the last 512 bytes, so a file of 10000 bytes is read at 9488. Losing even
  // one byte at the end shifts that position and the match fails.
  return size >= UDIF_TRAILER_BYTES && hasMagic(read, size - UDIF_TRAILER_BYTES, 'koly')
}

async function isExecutable(read: Read, size: number): Promise<boolean> {
  // 64 bytes are enough for the pointer at 0x3c, which takes bytes 60 to 63. In a shorter file
  // readUInt32LE would throw a RangeError.
  if (size < DOS_HEADER_BYTES || !(await hasMagic(read, 0, 'MZ'))) return false
  const pointer = await read(PE_HEADER_POINTER, 4)
  // The pointer may lie past the end of the file. The read then gives too few bytes, and the
  // comparison fails without an exception.
  return hasMagic(read, pointer.readUInt32LE(), 'PE\0\0')
}

async function hasMagic(read: Read, position: number, magic: string): Promise<boolean> {
  return (await read(position, magic.length)).toString('latin1') === magic
}
