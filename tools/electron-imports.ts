// On the shell stand-in, a name that it does not export ends the application before it has printed a word of its own.
import { readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { parseSync } from 'rolldown/utils'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

const STAND_IN_API = 'stand-ins/shell/src/api/index.ts'

/** Before a page runs, Electron is another module of other names. */
const PRELOADS = join('native', 'preload')

/** The main process's imports from Electron, below a `src` folder, that the stand-in lacks. */
export function missingElectronImports(sources: string): string[] {
  const { staticExports } = moduleRecord(join(WORKSPACE_ROOT, STAND_IN_API))
  const offered = new Set(
    staticExports.flatMap(({ entries }) => entries.map((entry) => entry.exportName.name)),
  )
  const scripts = sourceFiles(sources).filter((path) => /\.ts$/.test(path) && !path.includes(PRELOADS))
  return scripts.flatMap((path) =>
    moduleRecord(path)
      .staticImports.filter(({ moduleRequest }) => moduleRequest.value === 'electron')
      .flatMap(({ entries }) => entries)
      .filter(
        ({ isType, importName }) => !isType && importName.kind === 'Name' && !offered.has(importName.name),
      )
      .map(
        ({ importName }) =>
          `${relative(sources, path)}: the shell stand-in has no ${importName.name}, which ${STAND_IN_API} should export`,
      ),
  )
}

function moduleRecord(path: string) {
  return parseSync(path, readFileSync(path, 'utf8')).module
}
