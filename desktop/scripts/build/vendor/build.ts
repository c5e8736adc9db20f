import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { basename, join } from 'node:path'
import { OUTPUT_ROOT, PACKAGE_ROOT } from '../../package-root.ts'
import { bundle, PAGE_BUNDLE, writeOutput } from '../bundle.ts'
import { MERGE_SCRIPT } from './merge-script.ts'
import { SEED_MODULES, VENDOR_FILES, VENDOR_FOLDER } from './modules.ts'
import { liftRootTokens, rootTokenBlock } from './root-tokens.ts'

/** The component kit, built once for the desktop and every other plugin of the page. */
export async function buildShellVendor(): Promise<void> {
  await bundle(
    {
      ...PAGE_BUNDLE,
      cwd: PACKAGE_ROOT,
      input: join(import.meta.dirname, 'shell-vendor-entry.ts'),
      external: SEED_MODULES,
      output: {
        format: 'cjs',
        entryFileNames: VENDOR_FILES.core,
        codeSplitting: false,
        minify: true,
        sourcemap: false,
      },
    },
    join('lib', VENDOR_FOLDER),
  )
  const folder = join(OUTPUT_ROOT, VENDOR_FOLDER)
  writeOutput(join(folder, VENDOR_FILES.merge), MERGE_SCRIPT)

  const kitSheet = createRequire(import.meta.url).resolve('antd/dist/antd.css')
  const styles = readFileSync(kitSheet, 'utf8')
  const tokens = liftRootTokens(styles, basename(kitSheet))
  writeOutput(join(folder, VENDOR_FILES.styles), styles + rootTokenBlock(tokens))
  console.log(`shell-vendor: lifted ${tokens.length} tokens to :root`)

  // The Host serves whatever lies here. Leftovers go last, so that a running page never finds the folder empty.
  const names = Object.values(VENDOR_FILES)
  for (const name of readdirSync(folder)) {
    if (!names.includes(name)) rmSync(join(folder, name), { recursive: true, force: true })
  }
  console.log(`shell-vendor: wrote ${names.join(', ')}`)
}
