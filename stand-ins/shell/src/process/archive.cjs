// Electron reads files straight out of `app.asar`. Node cannot, so the first process of a packaged application
// extracts it into a folder of the same name, and everything runs from there.
const fs = require('node:fs')
const { createHash } = require('node:crypto')
const { dirname, join } = require('node:path')

const EXTRACTED = join(__dirname, '..', '..', 'extracted')
const THROUGH_ARCHIVE = /^(.*\/app\.asar)(\/.*)?$/

/** @typedef {{ files?: Record<string, Entry>, link?: string, unpacked?: boolean, offset?: string, size?: number }} Entry */

/**
 * Where a path that leads into an archive can really be read. Any other path stays as it is.
 * @param {string} path
 */
function readablePath(path) {
  const [, archive, rest = ''] = THROUGH_ARCHIVE.exec(path) ?? []
  return archive && fs.statSync(archive, { throwIfNoEntry: false })?.isFile()
    ? extracted(archive) + rest
    : path
}

/** @param {string} archive */
function extracted(archive) {
  const { size, mtimeMs } = fs.statSync(archive)
  const folder = join(EXTRACTED, createHash('sha256').update(`${archive} ${size} ${mtimeMs}`).digest('hex'))
  if (!fs.existsSync(folder)) {
    fs.mkdirSync(EXTRACTED, { recursive: true })
    const staging = fs.mkdtempSync(`${folder}-`)
    extract(archive, join(staging, 'app.asar'))
    fs.symlinkSync(`${archive}.unpacked`, join(staging, 'app.asar.unpacked'))
    try {
      fs.renameSync(staging, folder)
    } catch (error) {
      fs.rmSync(staging, { recursive: true })
      if (!fs.existsSync(folder)) throw error
    }
  }
  return join(folder, 'app.asar')
}

/** @param {string} archive @param {string} target */
function extract(archive, target) {
  // Four lengths, of which the second spans the header and the last its JSON; then the files' contents.
  const bytes = fs.readFileSync(archive)
  const contents = bytes.subarray(8 + bytes.readUInt32LE(4))

  /** @param {Entry} entry @param {string} path */
  const write = ({ files, link, unpacked, offset, size = 0 }, path) => {
    const destination = join(target, path)
    fs.mkdirSync(dirname(destination), { recursive: true })
    if (files) for (const [name, entry] of Object.entries(files)) write(entry, join(path, name))
    else if (link) throw new Error(`The shell stand-in does not implement links in an archive: ${path}`)
    else {
      const content = unpacked
        ? fs.readFileSync(join(`${archive}.unpacked`, path))
        : contents.subarray(Number(offset), Number(offset) + size)
      // As in Electron, no program can be started by a path inside the archive.
      fs.writeFileSync(destination, content, { mode: 0o444 })
    }
  }
  write(JSON.parse(bytes.toString('utf8', 16, 16 + bytes.readUInt32LE(12))), '')
}

module.exports = { readablePath }
