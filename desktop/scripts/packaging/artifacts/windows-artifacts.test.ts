/*
 * Tests the Windows checks on tiny images and zips in temporary folders. Each damaged executable
 * goes through both the file and the buffer check, and the two verifiers get a `desktopRoot` of
 * their own. Most expected messages include a path or file name, so blaming the wrong file also
 * fails.
 */
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { ZipFile } from 'yazl'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { smallestExecutable } from '../../../testing/windows-executable.ts'
import { assertPortableExecutable, assertPortableExecutableBuffer } from './portable-executable.ts'
import { verifyWindowsInstaller } from './verify-win-installer.ts'
import { verifyWindowsPortable } from './verify-win-portable.ts'

/**
 * `change` edits the bytes in place and its result is ignored, so a one-line call such as
 * `bytes.write` will do.
 */
function damaged(change: (bytes: Buffer) => unknown): Buffer {
  const bytes = smallestExecutable()
  change(bytes)
  return bytes
}

// The first three cases break the `MZ` mark, wipe the signature from byte 128 on, and point to an
// offset with too little room for a signature. The last has 67 bytes, one below the minimum: on
// disk the size check answers first, in memory the header check, hence its two messages.
test.for([
  [damaged((bytes) => bytes.write('NO')), 'does not have a Windows PE header'],
  [damaged((bytes) => bytes.fill(0, 128)), 'does not have a Windows PE signature'],
  [damaged((bytes) => bytes.writeUInt32LE(129, 0x3c)), 'has an invalid Windows PE offset'],
  [
    smallestExecutable().subarray(0, 67),
    'is not a non-empty regular file',
    'does not have a Windows PE header',
  ],
] as const)(
  'refuses damaged executable %#, on disk and in memory',
  ([bytes, fault, faultInMemory = fault]) => {
    const path = join(temporaryFolder({ 'a.exe': bytes }), 'a.exe')
    expect(() => assertPortableExecutable(path, 'setup')).toThrow(`setup ${fault}: ${path}`)
    expect(() => assertPortableExecutableBuffer(bytes, 'setup', 'zip')).toThrow(`setup ${faultInMemory}: zip`)
  },
)

test('requires the installer first, then the unpacked application', () => {
  // Starts with no installer and an application of one byte. Each step mends one fault, so the
  // next error shows how far the verification got.
  const desktopRoot = temporaryFolder({ 'dist/win-unpacked/CalvexAgent.exe': 'x' })
  const verify = () => verifyWindowsInstaller({ desktopRoot, version: '1.0.0' })
  expect(verify).toThrow('CalvexAgent-x64-Setup.exe')
  writeFiles(desktopRoot, { 'dist/CalvexAgent-x64-Setup.exe': smallestExecutable() })
  expect(verify).toThrow('unpacked Windows application is not')
  writeFiles(desktopRoot, { 'dist/win-unpacked/CalvexAgent.exe': smallestExecutable() })
  expect(verify().installerPath).toBe(join(desktopRoot, 'dist/CalvexAgent-x64-Setup.exe'))
})

async function zip(entries: Record<string, Buffer>): Promise<Buffer> {
  const archive = new ZipFile()
  for (const [name, bytes] of Object.entries(entries)) archive.addBuffer(bytes, name)
  // Without this the output stream would never end, and neither would the wait for it.
  archive.end()
  return buffer(archive.outputStream)
}

function verifyPortable(bytes: Buffer): Promise<string> {
  const desktopRoot = temporaryFolder({ 'dist/CalvexAgent-x64-Portable.zip': bytes })
  // The verifier reads only `desktopRoot`; the type asks for a version as well.
  return verifyWindowsPortable({ desktopRoot, version: '1.0.0' })
}

const EXECUTABLE = { 'CalvexAgent.exe': smallestExecutable() }
/**
 * The content is free, because only the entry's presence is checked.
 */
const ARCHIVE = { 'resources/app.asar': Buffer.from('archive') }

test('accepts a portable archive whichever separator its names use', async () => {
  const bytes = await zip({ ...EXECUTABLE, ...ARCHIVE })
  // Latin-1 maps each byte to one character and back, so the binary data survives. The new
  // separator has the same length, so the offsets in the zip still hold, and the name changes in
  // both places where a zip stores it.
  const withBackslashes = Buffer.from(
    bytes.toString('latin1').replaceAll('resources/', 'resources\\'),
    'latin1',
  )
  await expect(verifyPortable(bytes)).resolves.toMatch(/Portable\.zip$/)
  await expect(verifyPortable(withBackslashes)).resolves.toMatch(/Portable\.zip$/)
})

// The cases are an executable in a subfolder, no application archive, and 200 zero bytes, which
// are long enough but lack the `MZ` mark.
test.for([
  [{ 'app/CalvexAgent.exe': smallestExecutable(), ...ARCHIVE }, /is missing CalvexAgent\.exe: .*\.zip$/],
  [EXECUTABLE, /is missing resources\/app\.asar: .*\.zip$/],
  [{ 'CalvexAgent.exe': Buffer.alloc(200), ...ARCHIVE }, /PE header: .*\.zip:CalvexAgent\.exe$/],
] as const)('refuses portable archive %#', async ([entries, message]) => {
  await expect(verifyPortable(await zip(entries))).rejects.toThrow(message)
})
