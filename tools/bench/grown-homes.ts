// What two years of use leave in a user's home, for one that has never been started.
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { linkSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { zstdCompressSync } from 'node:zlib'
import { packagePath } from '../../desktop/src/base/package-paths.ts'
import { createDesktopWebProfile } from '../../desktop/src/profiles/catalog/creation.ts'
import { reconcileProfileWorkspace } from '../../desktop/src/profiles/composition/workspace.ts'
import { packagedDependencyPath } from '../../desktop/src/profiles/resolution/packaged-runtime-path.ts'
import { writeFiles } from '../../desktop/testing/files.ts'

const MiB = 1024 * 1024
const SESSIONS = 200
const SESSION_MIB = 10
const PLUGINS = 60
const LIBRARIES_OF_A_PLUGIN = 24

/**
 * 2 GB of session logs. The framework stand-in reads the newest log of each session whole at every start. To
 * leave that out of the comparison, most of a session lies in the log that an older format left beside it.
 */
export function addHistory(home: string): void {
  const frame = (record: object) => zstdCompressSync(`${JSON.stringify(record)}\n`)
  const header = { type: 'session', id: 'old', version: 2, createdAt: 0, agentPreset: 'standard' }
  const events = Array.from({ length: SESSION_MIB }, () =>
    frame({ type: 'user/message', content: randomBytes(MiB).toString('base64') }),
  )
  writeFiles(home, { 'old.zstd': Buffer.concat([frame(header), ...events]) })
  for (let session = 0; session < SESSIONS; session++) {
    const folder = join(home, 'sessions', 'work', `session-${session}`)
    const newest = frame({ ...header, id: `session-${session}`, version: 3 })
    writeFiles(folder, { 'session.v3.jsonl.zstd': newest })
    // One file under many names takes a moment to write, and as long to read as many files.
    linkSync(join(home, 'old.zstd'), join(folder, 'session.v2.jsonl.zstd'))
  }
}

/** 60 plugins and what they depend on, 1,500 packages in all, installed by the real package manager. */
export function addPlugins(home: string): void {
  const { dir } = createDesktopWebProfile(home, 'desktop')
  const sources = join(home, 'sources')
  const dependencies = writePackages(sources, 'plugin', PLUGINS, (plugin) => ({
    tovu: { bundle: { patch: 'layer.yml' } },
    dependencies: writePackages(sources, `${plugin}-library`, LIBRARIES_OF_A_PLUGIN),
  }))
  const manifest = JSON.parse(readFileSync(join(dir, 'package.json'), 'utf8'))
  manifest.tovu.profile.bundles.push(...Object.keys(dependencies))
  writeFiles(dir, { 'package.json': JSON.stringify({ ...manifest, dependencies }) })
  reconcileProfileWorkspace(dir)
  const pnpm = packagedDependencyPath(packagePath('package.json'), 'pnpm/bin/pnpm.mjs')
  const env = { ...process.env, HOME: home }
  execFileSync(process.execPath, [pnpm, 'install', '--offline'], { cwd: dir, env })
}

/** Returns them as the dependencies of whoever needs them. */
function writePackages(
  folder: string,
  kind: string,
  count: number,
  more: (name: string) => object = () => ({}),
): Record<string, string> {
  const names = Array.from({ length: count }, (_, index) => `${kind}-${index}`)
  for (const name of names) {
    const manifest = { name, version: '1.0.0', type: 'module', main: 'index.js', ...more(name) }
    writeFiles(join(folder, name), {
      'package.json': JSON.stringify(manifest),
      'layer.yml': `- insert:\n    - { id: ${name}, name: ${name} }\n`,
      'index.js': 'export function apply() {}\n',
    })
  }
  return Object.fromEntries(names.map((name) => [name, `file:${join(folder, name)}`]))
}
