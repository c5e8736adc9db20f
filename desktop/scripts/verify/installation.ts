// What is verified: a built desktop package with its dependencies. The sources only lend it their types.
import { cpSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { parseArgs } from 'node:util'
import { DESKTOP_PACKAGE_NAME } from '../../src/base/identity.ts'
import { packagedDependencyPath } from '../../src/profiles/resolution/packaged-runtime-path.ts'
import { PACKAGE_ROOT, WORKSPACE_ROOT } from '../package-root.ts'
import { packageVersion, readManifest } from '../packaging/closure/installed-packages.ts'
import { installedPath, linkFolder, withTemporaryFolder } from './scratch.ts'

interface BuiltModules {
  index: typeof import('../../src/index.ts')
  profile: typeof import('../../src/profile.ts')
  'profile-service': typeof import('../../src/profile-service.ts')
  'module-resolution': typeof import('../../src/profiles/resolution/module-resolution.ts')
  'transcript-view-seed': typeof import('../../src/profiles/settings/transcript-view-seed.ts')
  'desktop-runtime-environment': typeof import('../../src/terminal/command-runtime.ts')
}

export class Installation {
  readonly root: string

  constructor(root = PACKAGE_ROOT) {
    this.root = root
  }

  get manifestPath(): string {
    return join(this.root, 'package.json')
  }

  get bootstrapPath(): string {
    return this.outputPath('desktop-cli')
  }

  get pnpmBinPath(): string {
    return this.dependencyPath('pnpm/bin/pnpm.mjs')
  }

  get platformVersion(): string {
    return this.dependencyVersion('electron')
  }

  outputPath(name: string): string {
    return join(this.root, 'lib', `${name}.js`)
  }

  load<Name extends keyof BuiltModules>(name: Name): Promise<BuiltModules[Name]> {
    return import(pathToFileURL(this.outputPath(name)).href)
  }

  /** The folder of a dependency, or a file in it. */
  dependencyPath(entry: string): string {
    return packagedDependencyPath(pathToFileURL(this.manifestPath).href, entry)
  }

  dependencyVersion(packageName: string): string {
    return packageVersion(this.dependencyPath(packageName))
  }

  /** Installs the built code, the manifest and the further files in the folder, without any dependency. */
  copyInto(folder: string, files: readonly string[] = []): Installation {
    const root = installedPath(folder, DESKTOP_PACKAGE_NAME)
    for (const name of ['lib', 'package.json', ...files]) {
      cpSync(join(this.root, name), join(root, name), { recursive: true })
    }
    return new Installation(root)
  }

  /** Puts the packaged `pnpm` first on the environment's `PATH`. */
  async installPnpmRuntime(appExecutable: string, stateDir: string, environment: NodeJS.ProcessEnv) {
    const { installDesktopPnpmRuntime } = await this.load('desktop-runtime-environment')
    return installDesktopPnpmRuntime({
      platform: process.platform,
      appExecutable,
      pnpmBinPath: this.pnpmBinPath,
      shellPlatformVersion: this.platformVersion,
      stateDir,
      environment,
    })
  }
}

/** A copy of the checkout's package in the folder that sees every dependency, and the given packages too. */
export function extendedInstallation(folder: string, packageFolders: readonly string[]): Installation {
  linkFolder(installedPath(WORKSPACE_ROOT), installedPath(folder))
  const inner = join(folder, 'installation')
  const copy = new Installation().copyInto(inner, ['korvel.patch.yml', 'presets'])
  if (existsSync(installedPath(PACKAGE_ROOT))) {
    linkFolder(installedPath(PACKAGE_ROOT), installedPath(copy.root))
  }
  for (const source of packageFolders) {
    const { name } = readManifest(join(source, 'package.json'))
    cpSync(source, installedPath(inner, String(name)), { recursive: true })
  }
  return copy
}

/**
 * Verifies the checkout. Each `--with <folder>` names a package that a release ships and the checkout has not
 * installed; a temporary copy of the installation then holds it.
 */
export async function withInstallation(verify: (installation: Installation) => Promise<void>): Promise<void> {
  const { values } = parseArgs({ options: { with: { type: 'string', multiple: true, default: [] } } })
  if (values.with.length === 0) return verify(new Installation())
  await withTemporaryFolder('tovu-desktop-installation-', (folder) =>
    verify(extendedInstallation(folder, values.with)),
  )
}
