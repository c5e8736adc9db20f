/** The least that passes for a Windows executable: "MZ", and at 128 the signature that 0x3C points to. */
export function smallestExecutable(): Buffer {
  const bytes = Buffer.alloc(132)
  bytes.write('MZ')
  bytes.writeUInt32LE(128, 0x3c)
  bytes.write('PE', 128)
  return bytes
}
