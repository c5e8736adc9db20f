// Lays the stand-in out as a Linux distribution of Electron, for a packager to copy: distribution.ts <folder>
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const ROOT = resolve(import.meta.dirname, '..')
const CACHE = resolve(ROOT, '../../.cache', `node-${process.versions.node}`)

/** The marker, version, length and states that a packager looks for, as Electron ships them. */
const FUSE_WIRE = 'dL7pKGdnNz796PbbjQWNKmHXBZaB9tsX\x01\x09101100011'

export function writeDistribution(folder: string): void {
  mkdirSync(join(folder, 'resources'), { recursive: true })
  const executable = `${readFileSync(join(ROOT, 'bin', 'shell'), 'utf8')}# ${FUSE_WIRE}\n`
  writeFileSync(join(folder, 'electron'), executable, { mode: 0o755 })
  for (const name of ['package.json', 'src']) {
    cpSync(join(ROOT, name), join(folder, 'stand-in', name), { recursive: true })
  }
  link(process.execPath, join(folder, 'stand-in', 'node'))
  // Addons run in this Node, so they are built against its headers and not Electron's.
  link(nodeHeaders(), join(folder, 'include'))
}

/** The folder may hold an earlier distribution. */
function link(target: string, path: string): void {
  rmSync(path, { force: true })
  symlinkSync(target, path)
}

/** The workspace's Node keeps only its executable, so the rest of its package is installed on first use. */
function nodeHeaders(): string {
  const name = `node-linux-${process.arch}`
  // npm writes its lock file last.
  if (!existsSync(join(CACHE, 'package-lock.json'))) {
    mkdirSync(CACHE, { recursive: true })
    const options = ['--prefix', CACHE, '--prefer-offline', '--no-audit', '--ignore-scripts']
    execFileSync('npm', ['install', ...options, `${name}@${process.versions.node}`], { cwd: CACHE })
  }
  return join(CACHE, 'node_modules', name, 'include')
}

if (import.meta.main) {
  const [folder] = process.argv.slice(2)
  if (!folder) throw new Error('Usage: node distribution.ts <folder>')
  writeDistribution(resolve(folder))
}
