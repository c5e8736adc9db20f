import { globSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Plugin } from 'rolldown'
import { type Bundle, bundle, clientBundle, isPackageImport } from '../desktop/scripts/build/bundle.ts'
import { runCommand } from '../desktop/scripts/command.ts'
import { WORKSPACE_ROOT } from './workspace.ts'

interface Manifest {
  name: string
  exports?: Record<string, string | { types?: string; default?: string }>
}

/** The Web client's page, and the shell script that carries the libraries which its plugins share. */
function pageBundle(cwd: string): Bundle {
  const page: Plugin = {
    name: 'page',
    generateBundle() {
      const source = readFileSync(join(cwd, 'src/client/index.html'))
      this.emitFile({ type: 'asset', fileName: 'index.html', source })
    },
  }
  return {
    cwd,
    input: { shell: 'src/client/shell.ts' },
    platform: 'browser',
    // Takes sibling stand-ins from their sources, since their outputs may not exist yet.
    resolve: { conditionNames: ['types', 'browser', 'import', 'default'] },
    plugins: [page],
    transform: { target: 'es2022', define: { 'process.env.NODE_ENV': '"production"' } },
    output: { format: 'esm', sourcemap: false },
  }
}

/** A stand-in's export map is its entry table: `types` names the source, `default` the output. */
async function buildPackage(manifestPath: string): Promise<void> {
  const cwd = dirname(manifestPath)
  const manifest: Manifest = JSON.parse(readFileSync(manifestPath, 'utf8'))
  const input: Record<string, string> = {}
  for (const [subpath, target] of Object.entries(manifest.exports ?? {})) {
    if (subpath === './dist/*') await bundle(pageBundle(cwd), 'dist')
    if (typeof target === 'string' || !target.types || !target.default) continue
    if (subpath === './client') await bundle(clientBundle(cwd, manifest.name, target.types, isPackageImport))
    else input[basename(target.default, '.js')] = target.types
  }
  if (Object.keys(input).length === 0) return
  await bundle({ cwd, input, platform: 'node', external: isPackageImport, output: { format: 'esm' } })
}

export async function buildStandIns(): Promise<void> {
  await Promise.all(globSync(join(WORKSPACE_ROOT, 'stand-ins/framework/*/package.json')).map(buildPackage))
}

if (import.meta.main) await runCommand(buildStandIns)
