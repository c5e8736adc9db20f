import { existsSync, readFileSync } from 'node:fs'
import { basename, isAbsolute, join } from 'node:path'
import { type BuildOptions, build, type Plugin } from 'rolldown'
import { replaceFile } from '../../src/base/state-file.ts'
import { inlineStyles } from './inline-styles.ts'

export type Bundle = BuildOptions & { cwd: string }

export function isPackageImport(id: string): boolean {
  return !id.startsWith('.') && !id.startsWith('\0') && !isAbsolute(id)
}

/** Builds into a folder of the package. Outputs are replaced whole, since a running application may be loading them. */
export async function bundle(options: Bundle, folder = 'lib'): Promise<void> {
  const dir = join(options.cwd, folder)
  const { output } = await build({
    ...options,
    write: false,
    output: { dir, sourcemap: true, ...options.output },
  })
  for (const file of output) {
    const path = join(dir, file.fileName)
    if (file.type === 'asset') writeOutput(path, file.source)
    else if (file.map || options.output?.sourcemap === false) writeOutput(path, file.code)
    else writeWithEmptyMap(path, file.code)
  }
}

/** Every script ships with a map, but the bundler makes none for one that only re-exports a shared chunk. */
function writeWithEmptyMap(path: string, code: string): void {
  const file = basename(path)
  writeOutput(`${path}.map`, JSON.stringify({ version: 3, file, sources: [], names: [], mappings: '' }))
  writeOutput(path, `${code}\n//# sourceMappingURL=${file}.map`)
}

export function writeOutput(path: string, source: string | Uint8Array): void {
  const content = Buffer.from(source)
  if (existsSync(path) && content.equals(readFileSync(path))) return
  const mode = content.toString('utf8', 0, 2) === '#!' ? 0o755 : 0o644
  replaceFile(path, content, { mode, directoryMode: 0o755 })
}

/** What all code for the Web client's page is compiled with. */
export const PAGE_BUNDLE: BuildOptions = {
  platform: 'browser',
  transform: { target: 'es2022', jsx: 'react-jsx', define: { 'process.env.NODE_ENV': '"production"' } },
  // Libraries mark their modules "use client", which means nothing here.
  onLog: (level, log, report) => log.code === 'MODULE_LEVEL_DIRECTIVE' || report(level, log),
}

/** A client plugin: one classic script that registers itself with the Web client's module loader. */
export function clientBundle(
  cwd: string,
  id: string,
  entry: string,
  external: (id: string) => boolean,
): Bundle {
  return {
    ...PAGE_BUNDLE,
    cwd,
    input: { client: entry },
    external,
    plugins: [inlineStyles()],
    moduleTypes: { '.png': 'dataurl' },
    output: {
      format: 'cjs',
      exports: 'named',
      esModule: true,
      codeSplitting: false,
      postBanner: `window.__ModuleLoader__.load({ id: ${JSON.stringify(id)}, factory: (require) => {
var module = { exports: {} }; var exports = module.exports;`,
      postFooter: 'return module.exports; } });',
    },
  }
}

/** Fails the build when one of the entries reaches Electron, however indirectly. */
export function withoutElectron(entryPaths: readonly string[]): Plugin {
  return {
    name: 'without-electron',
    buildEnd() {
      const seen = new Set<string>()
      const visit = (id: string, chain: string[]): void => {
        if (/^electron(?:\/|$)/.test(id))
          this.error(`script-mode code imports Electron: ${chain.join(' → ')}`)
        if (seen.has(id)) return
        seen.add(id)
        const { importedIds = [], dynamicallyImportedIds = [] } = this.getModuleInfo(id) ?? {}
        for (const imported of [...importedIds, ...dynamicallyImportedIds]) visit(imported, [...chain, id])
      }
      for (const path of entryPaths) visit(path, [])
    },
  }
}
