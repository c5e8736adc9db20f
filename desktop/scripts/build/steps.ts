/*
 * Turns the entry tables into the package's outputs, one exported function for each step. Code for
 * Node and for the client goes through the shared `bundle`, as do the preloads, while the pages
 * are built by Vite and the declarations by the TypeScript compiler. Imports of packages stay
 * external in the Node bundles; the client leaves out only what the page's loader is to supply.
 */
import { join } from 'node:path'
import { DESKTOP_PACKAGE_NAME } from '../../src/base/identity.ts'
import { runTool } from '../command.ts'
import { OUTPUT_ROOT, PACKAGE_ROOT } from '../package-root.ts'
import { type Bundle, bundle, clientBundle, isPackageImport, withoutElectron } from './bundle.ts'
import { MAIN_PROCESS_ENTRIES, NATIVE_PAGES, PRELOAD_ENTRIES, SCRIPT_MODE_ENTRIES } from './entries.ts'
import { KIT_MODULES, SEED_MODULES } from './vendor/modules.ts'

/** Asked of the page's module loader, so that every plugin shares one instance of each. */
const CLIENT_IMPORTS = new Set([...SEED_MODULES, ...Object.keys(KIT_MODULES)])

const source = (path: string) => join(PACKAGE_ROOT, 'src', path)

/**
 * Both groups are built together and can share chunks, but only the script-mode entries are handed
 * to the Electron check. The main process may therefore import Electron, as long as no script-mode
 * entry reaches that module.
 */
function nodeBundle(scriptMode: Record<string, string>, mainProcess: Record<string, string> = {}): Bundle {
  const entries = Object.entries({ ...mainProcess, ...scriptMode })
  return {
    cwd: PACKAGE_ROOT,
    input: Object.fromEntries(entries.map(([name, path]) => [name, source(path)])),
    platform: 'node',
    external: isPackageImport,
    plugins: [withoutElectron(Object.values(scriptMode).map(source))],
    transform: { target: 'es2024' },
    output: { format: 'esm' },
  }
}

/** The application icons of macOS and Windows. They are committed, so this changes a file only after a rebrand. */
export async function buildIcons(): Promise<void> {
  // Loaded here rather than at the top, so that the other steps do not load the image tooling.
  const { generateMacAppIcon } = await import('../branding/generate-mac-app-icon.ts')
  const { generateWindowsAppIcon } = await import('../branding/generate-windows-app-icon.ts')
  await Promise.all([generateMacAppIcon(), generateWindowsAppIcon()])
}

export function buildScripts(): Promise<void> {
  return bundle(nodeBundle(SCRIPT_MODE_ENTRIES, MAIN_PROCESS_ENTRIES))
}

export function buildCommand(): Promise<void> {
  // `bin.ts` counts as script-mode code, so the build fails if the command reaches Electron.
  return bundle(nodeBundle({ bin: 'launcher/bin.ts' }))
}

export function buildClient(): Promise<void> {
  // Everything not matched here is compiled into the client script, unlike in the Node bundles,
  // which leave every package import out.
  const external = (id: string) => CLIENT_IMPORTS.has(id) || id.startsWith('@tarnel-ai/')
  return bundle(clientBundle(PACKAGE_ROOT, DESKTOP_PACKAGE_NAME, source('client/index.ts'), external))
}

/** One bundle each: a sandboxed bridge script cannot load a shared chunk. */
export async function buildPreloads(): Promise<void> {
  for (const [name, path] of Object.entries(PRELOAD_ENTRIES)) {
    // Each pass has a single input, so there is no second entry to share a chunk with.
    await bundle({
      cwd: PACKAGE_ROOT,
      input: { [name]: source(path) },
      external: ['electron'],
      transform: { target: 'es2022' },
      output: { format: 'cjs', entryFileNames: '[name].cjs' },
    })
  }
}

export async function buildPages(): Promise<void> {
  // Vite and its plugins are loaded only when this step runs.
  const [{ build }, { default: react }, { default: tailwind }] = await Promise.all([
    import('vite'),
    import('@vitejs/plugin-react'),
    import('@tailwindcss/vite'),
  ])
  const root = source('native-ui')
  await build({
    root,
    base: './',
    configFile: false,
    logLevel: 'warn',
    plugins: [react(), tailwind()],
    resolve: { alias: { '@': root } },
    build: {
      outDir: join(OUTPUT_ROOT, 'native-ui'),
      emptyOutDir: false,
      sourcemap: true,
      // The pages' content security policy admits files only, no data addresses.
      assetsInlineLimit: 0,
      rolldownOptions: { input: NATIVE_PAGES.map((name) => join(root, `${name}.html`)) },
    },
  })
}

export async function buildDeclarations(): Promise<void> {
  // `--noCheck` emits without a full type check, so a successful step does not prove that the
  // types are right.
  const emit = ['--noEmit', 'false', '--declaration', '--emitDeclarationOnly', '--noCheck']
  const layout = ['--rootDir', source('.'), '--outDir', join(OUTPUT_ROOT, 'types')]
  // The client has a project of its own. Both use `src` as root and the same output folder, so a
  // file in `src/client` lands in `types/client` and relative imports between the two trees still
  // hold.
  for (const project of [PACKAGE_ROOT, source('client')]) {
    await runTool('typescript', 'tsc', ['--project', project, ...emit, ...layout])
  }
}
