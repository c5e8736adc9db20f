// The smallest installers that are still what their names say. Each holds a text, so that two can differ.

const SECTOR = 512

/** A 64-bit Windows program that ends at once with status 0. */
export function windowsInstaller(text: string): Buffer {
  const file = Buffer.alloc(2 * SECTOR)
  const [pe, optional, section, codeAddress] = [0x40, 0x58, 0x148, 0x1000]
  file.write('MZ')
  file.writeUInt32LE(pe, 0x3c)
  file.write('PE', pe)
  file.writeUInt16LE(0x8664, pe + 4) // x64
  file.writeUInt16LE(1, pe + 6) // sections
  file.writeUInt16LE(section - optional, pe + 20)
  file.writeUInt16LE(0x22, pe + 22) // executable, with large addresses
  file.writeUInt16LE(0x20b, optional) // PE32+
  file.writeUInt32LE(codeAddress, optional + 16) // entry point
  file.writeBigUInt64LE(0x1_4000_0000n, optional + 24) // image base
  file.writeUInt32LE(0x1000, optional + 32) // alignment in memory
  file.writeUInt32LE(SECTOR, optional + 36) // alignment in the file
  file.writeUInt16LE(6, optional + 48) // least Windows version
  file.writeUInt32LE(0x2000, optional + 56) // size of the image
  file.writeUInt32LE(SECTOR, optional + 60) // size of the headers
  file.writeUInt16LE(2, optional + 68) // no console
  file.writeUInt32LE(16, optional + 108) // data directories, all empty
  file.write('.text', section)
  for (const [index, value] of [SECTOR, codeAddress, SECTOR, SECTOR].entries())
    file.writeUInt32LE(value, section + 8 + 4 * index) // size and place, in memory and in the file
  file.writeUInt32LE(0x6000_0020, section + 36) // readable code
  file.set([0x31, 0xc0, 0xc3], SECTOR) // xor eax, eax; ret
  file.write(text, SECTOR + 16)
  return file
}

/** A UDIF image of one raw sector, without a file system. */
export function diskImage(text: string): Buffer {
  const sector = Buffer.alloc(SECTOR)
  sector.write(text)

  const [run, lastRun] = [204, 244]
  const table = Buffer.alloc(lastRun + 40)
  table.write('mish')
  table.writeUInt32BE(1, 4) // version
  table.writeBigUInt64BE(1n, 16) // sectors
  table.writeUInt32BE(2, 200) // runs
  table.writeUInt32BE(1, run) // uncompressed
  table.writeBigUInt64BE(1n, run + 16) // sectors
  table.writeBigUInt64BE(BigInt(SECTOR), run + 32) // bytes
  table.writeUInt32BE(0xffff_ffff, lastRun)
  const block = `<dict><key>Name</key><string>disk</string><key>Data</key><data>${table.toString('base64')}</data></dict>`
  const resources = `<key>resource-fork</key><dict><key>blkx</key><array>${block}</array></dict>`
  const list = Buffer.from(`<?xml version="1.0"?><plist version="1.0"><dict>${resources}</dict></plist>`)

  const trailer = Buffer.alloc(SECTOR)
  trailer.write('koly')
  trailer.writeUInt32BE(4, 4) // version
  trailer.writeUInt32BE(SECTOR, 8) // size of this trailer
  trailer.writeBigUInt64BE(BigInt(sector.length), 32) // size of the data
  trailer.writeBigUInt64BE(BigInt(sector.length), 216) // place of the property list
  trailer.writeBigUInt64BE(BigInt(list.length), 224)
  trailer.writeBigUInt64BE(1n, 492) // sectors
  return Buffer.concat([sector, list, trailer])
}
