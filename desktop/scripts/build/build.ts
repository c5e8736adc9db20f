// Builds the package into `lib`: every step, or only those named as arguments.
import { runCommand } from '../command.ts'
import {
  buildClient,
  buildCommand,
  buildDeclarations,
  buildIcons,
  buildPages,
  buildPreloads,
  buildScripts,
} from './steps.ts'
import { buildShellVendor } from './vendor/build.ts'

/**
 * With no arguments the steps run in the order of these keys.
 */
const STEPS: Record<string, () => Promise<void>> = {
  icons: buildIcons,
  scripts: buildScripts,
  command: buildCommand,
  preloads: buildPreloads,
  pages: buildPages,
  client: buildClient,
  vendor: buildShellVendor,
  types: buildDeclarations,
}

await runCommand(async () => {
  const named = process.argv.slice(2)
  // Steps run one after another in the order named, and a name given twice runs twice. An unknown
  // name throws only when its turn comes, after the steps before it have written their outputs.
  for (const name of named.length > 0 ? named : Object.keys(STEPS)) {
    const step = STEPS[name]
    if (!step) throw new Error(`unknown build step ${name}; the steps are ${Object.keys(STEPS).join(', ')}`)
    console.log(`Building ${name}…`)
    await step()
  }
})
