// Builds two unsigned installers around one application, to measure what direct extraction gains:
// A extracts straight into the installation folder, as we ship it; B stages and copies.
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { liesBelow } from '../../src/base/containment.ts'
import { runCommand } from '../command.ts'
import { assertPortableExecutable } from '../packaging/artifacts/portable-executable.ts'
import { readPackageVersion, WINDOWS_INSTALLER_FILE } from '../packaging/artifacts/windows-artifacts.ts'
import { withoutSigningCredentials } from '../packaging/environment.ts'
import { runWindowsPackageGate, UNSIGNED_X64_ARGUMENTS } from '../packaging/package-windows.ts'
import { assertSupportedNode } from '../packaging/packager.ts'
import {
  createWindowsNsisAbBuildOptions,
  PACKAGER_LIBRARY_PACKAGE,
  PACKAGER_PACKAGE,
  type WindowsNsisAbBuildOptions,
} from './build-options.ts'
import { identifyWindowsNsisAbFile, identifyWindowsNsisAbTree } from './identity.ts'
import {
  ARCHIVE_PATH,
  laboratoryRoot,
  MANIFEST_FILE,
  PREPACKAGED_FOLDER,
  RESOURCES_PATH,
  SHARED_APPLICATION,
  UNPACKED_PATH,
} from './layout.ts'
import {
  UNSIGNED_BUILD,
  VARIANT_BUILDERS,
  WINDOWS_NSIS_AB_BUILDER_VERSION,
  WINDOWS_NSIS_AB_SCHEMA_VERSION,
  type WindowsNsisAbManifest,
  type WindowsNsisAbVariant,
} from './manifest.ts'
import { NSIS_AB_HOOK_MODULE, NSIS_AB_HOOK_TOKEN_ENV, withHookAuthorization } from './prepackaged-hook.ts'
import { type Builder, prepareStagedBuilder } from './staged-builder.ts'

type Options = WindowsNsisAbBuildOptions

/**
 * Checks come first, then the gate, and only then is the old output removed. The application is
 * built once and wrapped twice, with its digest taken between the two installers and again after
 * the second. A step that throws once the folder has been emptied leaves it without a manifest.
 */
export function buildWindowsNsisAb(options: Options): WindowsNsisAbManifest {
  const { outputRoot, log } = options
  assertBuildable(options)
  const appVersion = readPackageVersion(options.desktopRoot)
  assertPinnedPackager(options)

  // The gate receives this environment and the packager runs receive one based on it, so
  // credentials are dropped in one place. The added variable stops the packager from searching for
  // a signing identity by itself.
  const gateEnv = withoutSigningCredentials(options.env)
  const workspaceBuilder = {
    cli: options.builderCli,
    env: { ...gateEnv, CSC_IDENTITY_AUTO_DISCOVERY: 'false' },
  }
  // Stands before the removal below, so a gate that throws leaves the previous pair in place.
  if (!options.skipCheck) {
    log('Running the Windows package gate once before the A/B build.')
    runWindowsPackageGate(options, gateEnv)
  }
  // `force` lets a first build pass, when there is no folder yet. The final write also relies on
  // this removal, as it refuses an existing manifest.
  rmSync(outputRoot, { recursive: true, force: true })
  mkdirSync(outputRoot, { recursive: true })

  log('Building the Windows application folder, with its selectively unpacked archive, once.')
  const shared = buildSharedApplication(options, workspaceBuilder)
  log('Building A with the repository-patched direct-extract NSIS template.')
  buildInstaller(options, 'direct', workspaceBuilder)
  // Taken only now, because the first installer run adds its elevation helper to the application.
  const wrappedByA = identifyWindowsNsisAbTree(shared)

  log('Preparing an isolated builder with only the direct-extract hunk reversed.')
  const stagedBuilder = prepareStagedBuilder(options, workspaceBuilder.env)
  log(
    `Building B with ${PACKAGER_PACKAGE} ${WINDOWS_NSIS_AB_BUILDER_VERSION} and its default staged/copy extraction.`,
  )
  buildInstaller(options, 'staged', stagedBuilder)
  const application = describeApplication(outputRoot)
  // If B's run adds, removes or alters a file, the digest differs from the one taken after A. The
  // two installers would then hold different contents, and a comparison would measure more than
  // the extraction.
  if (application.tree.treeSha256 !== wrappedByA.treeSha256) {
    throw new Error(
      'the official staged builder mutated the shared prepackaged application; refusing a non-equivalent A/B pair',
    )
  }

  const variants = describeVariants(outputRoot, stagedBuilder.extractTemplateSha256)
  return writeManifest(options, { appVersion, application, variants })
}

/**
 * Touches nothing, so a refused build leaves the disk as it was.
 */
function assertBuildable(options: Options): void {
  if (options.platform !== 'win32')
    throw new Error('Windows NSIS A/B artifacts require a native Windows host')
  if (options.arch !== 'x64')
    throw new Error(`Windows NSIS A/B artifacts require x64; received ${options.arch}`)
  assertSupportedNode(options.runtimeVersion)

  // The output folder is about to be removed with everything in it.
  const laboratory = laboratoryRoot(options.desktopRoot)
  // The laboratory folder itself is refused too, since removing it would take the pairs of other
  // labels along.
  if (!liesBelow(laboratory, options.outputRoot))
    throw new Error(`NSIS A/B output must be a child of ${laboratory}`)
  // Fails both ways: a skip without a source, and a source without a skip. Either would put a
  // contradiction into the manifest.
  if (options.skipCheck !== (options.skipCheckSource !== 'none')) {
    throw new Error('NSIS A/B skip-check option and provenance are inconsistent')
  }
}

/**
 * Both packages must have exactly the pinned version, not merely a compatible one: the patch is
 * chosen by that version, and the manifest records it for the whole pair.
 */
function assertPinnedPackager({ packagerRoot, packagerLibraryRoot }: Options): void {
  const roots = { [PACKAGER_PACKAGE]: packagerRoot, [PACKAGER_LIBRARY_PACKAGE]: packagerLibraryRoot }
  for (const [name, root] of Object.entries(roots)) {
    const version = readPackageVersion(root)
    if (version === WINDOWS_NSIS_AB_BUILDER_VERSION) continue
    throw new Error(`${name} must be ${WINDOWS_NSIS_AB_BUILDER_VERSION}; received ${version}`)
  }
}

/**
 * `--dir` stops the packager at the unpacked application, without an installer. The archive is
 * looked for afterwards because a child can end with status 0 and still not have left it where the
 * later steps read it.
 */
function buildSharedApplication(options: Options, builder: Builder): string {
  runPackager(options, builder, ['--win', '--dir'], join(options.outputRoot, PREPACKAGED_FOLDER))
  const shared = join(options.outputRoot, SHARED_APPLICATION)
  if (existsSync(join(shared, ARCHIVE_PATH))) return shared
  throw new Error(`the packager left no application archive in ${shared}`)
}

/**
 * Gives the hook a one-time token by two routes, the authorization for the output folder and the
 * child's environment, and the hook accepts the run only if they match. A run whose hook never
 * consumed its authorization fails, so an installer cannot come out with the hook skipped.
 */
function buildInstaller(options: Options, variant: WindowsNsisAbVariant, { cli, env }: Builder): void {
  const outDir = join(options.outputRoot, variant)
  const prepackaged = join(options.outputRoot, SHARED_APPLICATION)
  // The authorization is placed in this folder before the packager starts, so the folder cannot be
  // left for the packager to create.
  mkdirSync(outDir, { recursive: true })
  const token = options.randomToken()
  const hook = `--config.afterAllArtifactBuild=${NSIS_AB_HOOK_MODULE}`
  // `--prepackaged` makes the packager wrap the given folder instead of building the application
  // again, which lets A and B share one.
  const args = ['--win', 'nsis', '--prepackaged', prepackaged, hook]
  withHookAuthorization(outDir, { schemaVersion: 1, token, variant, prepackaged }, () =>
    runPackager(options, { cli, env: { ...env, [NSIS_AB_HOOK_TOKEN_ENV]: token } }, args, outDir),
  )
}

/**
 * Starts the builder's script with the configured runtime, without a shell, in the desktop folder.
 * A and B go through here alike and differ only in the script and its environment.
 */
function runPackager(
  options: Options,
  { cli, env }: Builder,
  target: readonly string[],
  outDir: string,
): void {
  const args = [cli, ...target, ...UNSIGNED_X64_ARGUMENTS, `--config.directories.output=${outDir}`]
  options.run(options.runtimeExecutable, args, options.desktopRoot, env)
}

/**
 * Each tree lists paths from its own root, so the archive is `resources/app.asar` in the whole
 * tree but `app.asar` among the resources. The separate archive entry is relative to the output
 * folder. An application without unpacked files gets null, not an empty tree.
 */
function describeApplication(outputRoot: string): WindowsNsisAbManifest['application'] {
  const shared = join(outputRoot, SHARED_APPLICATION)
  const unpacked = join(shared, UNPACKED_PATH)
  return {
    directory: SHARED_APPLICATION,
    tree: identifyWindowsNsisAbTree(shared),
    resources: identifyWindowsNsisAbTree(join(shared, RESOURCES_PATH)),
    appArchive: identifyWindowsNsisAbFile(join(shared, ARCHIVE_PATH), outputRoot),
    unpacked: existsSync(unpacked) ? identifyWindowsNsisAbTree(unpacked) : null,
  }
}

function describeVariants(
  outputRoot: string,
  extractTemplateSha256: string,
): WindowsNsisAbManifest['variants'] {
  // The file must pass as an executable before it is hashed, so a damaged or missing installer
  // ends the build before a manifest exists. The recorded path starts with the variant's folder.
  const checkedInstaller = (variant: WindowsNsisAbVariant, label: string) => {
    const path = join(outputRoot, variant, WINDOWS_INSTALLER_FILE)
    assertPortableExecutable(path, label)
    return identifyWindowsNsisAbFile(path, outputRoot)
  }
  const direct = checkedInstaller('direct', 'direct-extract NSIS installer')
  const staged = checkedInstaller('staged', 'default staged-copy NSIS installer')
  return {
    direct: { ...VARIANT_BUILDERS.direct, installer: direct },
    staged: { ...VARIANT_BUILDERS.staged, extractTemplateSha256, installer: staged },
  }
}

/** The last file to be written: a folder without it holds an incomplete pair. */
function writeManifest(
  options: Options,
  pair: Pick<WindowsNsisAbManifest, 'appVersion' | 'application' | 'variants'>,
): WindowsNsisAbManifest {
  const manifest: WindowsNsisAbManifest = {
    schemaVersion: WINDOWS_NSIS_AB_SCHEMA_VERSION,
    createdAt: options.now().toISOString(),
    appVersion: pair.appVersion,
    packagerVersion: WINDOWS_NSIS_AB_BUILDER_VERSION,
    provenance: {
      gateRan: !options.skipCheck,
      skipCheck: { requested: options.skipCheck, source: options.skipCheckSource },
      signing: UNSIGNED_BUILD,
    },
    application: pair.application,
    variants: pair.variants,
  }
  const path = join(options.outputRoot, MANIFEST_FILE)
  // `wx` fails if the file exists. The folder was emptied earlier in this build, so a manifest
  // found here would come from something else writing to it meanwhile.
  writeFileSync(path, `${JSON.stringify(manifest, null, 2)}\n`, { flag: 'wx' })
  options.log(`Windows NSIS A/B pair is ready: ${path}`)
  return manifest
}

// True only when the script is started directly; importing `buildWindowsNsisAb` builds nothing.
if (import.meta.main) {
  await runCommand(() => {
    // Another platform is skipped with status 0. Windows on a processor other than x64 goes on to
    // the build and fails there.
    if (process.platform === 'win32')
      buildWindowsNsisAb(createWindowsNsisAbBuildOptions(process.argv.slice(2)))
    else console.log('Skipping Windows NSIS A/B build: a native Windows x64 host is required.')
  })
}
