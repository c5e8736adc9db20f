/*
 * Runs the repository's checks one after another: folder order and Electron imports, then the
 * types of each project, then Biome, then the runtime closure. A stage that throws keeps the later
 * ones from running.
 */
import { basename, join, relative } from 'node:path'
import { runChild, runCommand, runTool } from '../desktop/scripts/command.ts'
import { missingElectronImports } from './electron-imports.ts'
import { folderOrderBreaches } from './folder-order.ts'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

const CLOSURE_CHECK = join(WORKSPACE_ROOT, 'desktop/scripts/packaging/closure/verify-runtime-closure.ts')

await runCommand(async () => {
  const sources = join(WORKSPACE_ROOT, 'desktop/src')
  const breaches = folderOrderBreaches(sources).map(({ message }) => message)
  breaches.push(...missingElectronImports(sources))
  // Both kinds of breach are collected before this throws, so one run names them all.
  if (breaches.length > 0) throw new Error(breaches.join('\n'))

  // Takes `tsconfig.json` and `tsconfig.client.json`, but no other variant of the name.
  const projects = sourceFiles(WORKSPACE_ROOT).filter((path) =>
    /^tsconfig(\.client)?\.json$/.test(basename(path)),
  )
  for (const project of projects) {
    console.log(`Checking types: ${relative(WORKSPACE_ROOT, project)}`)
    await runTool('typescript', 'tsc', ['--project', project])
  }
  await runTool('@biomejs/biome', 'biome', ['check', '--error-on-warnings', WORKSPACE_ROOT])
  await runChild(process.execPath, [CLOSURE_CHECK])
})
