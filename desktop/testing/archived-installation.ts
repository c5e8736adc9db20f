// Stands for a packaged application: built modules in a plain folder that has the archive's name.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { build } from 'rolldown'
import { packagePath } from '../src/base/package-paths.ts'
import { writeFiles } from './files.ts'
import { installPackage } from './profiles.ts'

/** Builds the modules, named by their sources below `src`, with their libraries. The result installs them. */
export async function buildArchivedInstallation(
  entries: Record<string, string>,
): Promise<(root: string) => string> {
  const input = Object.fromEntries(
    Object.entries(entries).map(([name, path]) => [name, packagePath('src', path)]),
  )
  const { output } = await build({ input, platform: 'node', write: false, output: { format: 'esm' } })
  const built = output.flatMap((file) => (file.type === 'chunk' ? [[`lib/${file.fileName}`, file.code]] : []))
  return (root) => {
    const archive = join(root, 'app.asar')
    const manifest = {
      name: 'tovu-plugin-desktop',
      type: 'module',
      exports: { './package.json': './package.json' },
    }
    writeFiles(archive, { 'package.json': JSON.stringify(manifest), ...Object.fromEntries(built) })
    installPackage(
      archive,
      '@tarnel-ai/korvel-plugin-loader',
      { type: 'module', exports: './index.js' },
      { 'index.js': 'export const load = (specifier) => import(specifier)' },
    )
    return archive
  }
}

/** Runs the source as a module in the installation's `lib`, and returns the JSON that it prints. */
export function runInInstallation(archive: string, source: string): unknown {
  writeFiles(archive, { 'lib/scenario.js': source })
  const { status, stdout, stderr } = spawnSync(process.execPath, [join(archive, 'lib/scenario.js')], {
    encoding: 'utf8',
  })
  if (status !== 0) throw new Error(stderr)
  return JSON.parse(stdout)
}
