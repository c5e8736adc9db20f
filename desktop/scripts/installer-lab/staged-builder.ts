// The builder of variant B: a private copy of the packager in which our patch is reversed for the
// extraction template alone, so that the two installers differ in nothing else.
import { cpSync, readFileSync, realpathSync } from 'node:fs'
import { delimiter, join, relative } from 'node:path'
import { INSTALLED_PACKAGES_FOLDER } from '../../src/base/application-archive.ts'
import { resolveRuntimePackageRoot } from '../packaging/closure/installed-packages.ts'
import {
  PACKAGER_LIBRARY_PACKAGE,
  PACKAGER_PACKAGE,
  type WindowsNsisAbBuildOptions,
} from './build-options.ts'
import { identifyWindowsNsisAbFile } from './identity.ts'
import { STAGED_BUILDER_FOLDER } from './layout.ts'

const EXTRACT_TEMPLATE = 'templates/nsis/include/extractAppPackage.nsh'
const STAGING_LINES = [
  String.raw`CreateDirectory "$PLUGINSDIR\7z-out"`,
  String.raw`CopyFiles /SILENT "$PLUGINSDIR\7z-out\*" $OUTDIR`,
]
const DIRECT_EXTRACTION_MARK = 'favors install speed over atomic replacement'

export interface Builder {
  readonly cli: string
  readonly env: NodeJS.ProcessEnv
}

export interface StagedBuilder extends Builder {
  readonly extractTemplateSha256: string
}

export function prepareStagedBuilder(
  options: WindowsNsisAbBuildOptions,
  env: NodeJS.ProcessEnv,
): StagedBuilder {
  const packages = join(options.outputRoot, STAGED_BUILDER_FOLDER, INSTALLED_PACKAGES_FOLDER)
  const packager = join(packages, PACKAGER_PACKAGE)
  const library = join(packages, PACKAGER_LIBRARY_PACKAGE)
  cpSync(options.packagerRoot, packager, { recursive: true })
  cpSync(options.packagerLibraryRoot, library, { recursive: true })
  const cli = join(packager, relative(options.packagerRoot, options.builderCli))
  assertIsolatedPackagerLibraryResolution(cli, library, options.platform)

  // Some releases of git keep the directory's "./" on every path, and would skip the file without the second form.
  const only = [`--include=${EXTRACT_TEMPLATE}`, `--include=./${EXTRACT_TEMPLATE}`]
  const reverse = ['apply', '--reverse', '--unsafe-paths', '--directory=.', ...only]
  options.run(
    options.gitExecutable,
    ['-C', library, ...reverse, options.packagerPatch],
    options.workspaceRoot,
    {
      ...env,
      // Otherwise git finds our repository, reads the patch's paths from its root, and skips them silently.
      GIT_CEILING_DIRECTORIES: packages,
    },
  )

  const template = join(library, EXTRACT_TEMPLATE)
  assertStagedExtraction(template)
  // The copy's other dependencies stay where they are installed.
  const searchPath = [join(options.desktopRoot, INSTALLED_PACKAGES_FOLDER), env.NODE_PATH].filter(Boolean)
  return {
    cli,
    env: { ...env, NODE_PATH: searchPath.join(delimiter) },
    extractTemplateSha256: identifyWindowsNsisAbFile(template).sha256,
  }
}

/** A copy that still loaded the workspace's library would build variant A a second time. */
export function assertIsolatedPackagerLibraryResolution(
  cli: string,
  library: string,
  platform: NodeJS.Platform,
): string {
  const expected = realpathSync(library)
  const received = realpathSync(resolveRuntimePackageRoot(PACKAGER_LIBRARY_PACKAGE, cli))
  const comparable = (path: string) => (platform === 'win32' ? path.toLocaleLowerCase('en-US') : path)
  if (comparable(received) === comparable(expected)) return received
  throw new Error(
    `the isolated builder must resolve ${PACKAGER_LIBRARY_PACKAGE} from ${expected}; received ${received}`,
  )
}

function assertStagedExtraction(template: string): void {
  const script = readFileSync(template, 'utf8')
  if (STAGING_LINES.every((line) => script.includes(line)) && !script.includes(DIRECT_EXTRACTION_MARK)) return
  throw new Error(`the isolated builder lacks the packager's default staged/copy extraction: ${template}`)
}
