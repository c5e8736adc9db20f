// A third party's plugin that is linked into the profile from outside, and that checks what it was given.
import { dirname, join } from 'node:path'
import { LAUNCH_ENVIRONMENT_KEY } from '@tarnel-ai/tovu-launch-environment'
import { RUNNER_ENVIRONMENT_NAMES } from '../environment.ts'
import { installedPath, jsonLine, linkFolder, writeFolder } from '../scratch.ts'

export const LINKED_PLUGIN = 'tovu-desktop-loader-smoke-plugin'
/**
 * Interpolated into the plugin's import as well as its manifest, so the installed folder and the
 * generated code cannot drift apart.
 */
const DEPENDENCY = 'tovu-desktop-loader-smoke-dependency'

export interface LinkedPluginExpectations {
  /** The folder of the packaged `pnpm`. */
  readonly pathDir: string
  /** `PATH` as it was before that folder was added. */
  readonly launchPath: string | undefined
}

/**
 * Writes the dependency and the plugin as real folders, then links the plugin into the profile.
 * The expectations are baked into the plugin's source, so they must be known before this call.
 */
export function installLinkedPlugin(
  home: string,
  profileDir: string,
  expected: LinkedPluginExpectations,
): void {
  const manifest = (name: string) => ({ name, version: '0.0.0', type: 'module', exports: './index.js' })
  // Installed for the parent of the profile folder. The plugin's own folder gets no copy, so its
  // bare import has to be resolved from elsewhere.
  writeFolder(installedPath(dirname(profileDir), DEPENDENCY), {
    'package.json': jsonLine(manifest(DEPENDENCY)),
    'index.js': "export const marker = 'profile dependency'\n",
  })
  const folder = join(home, 'linked-plugins', LINKED_PLUGIN)
  writeFolder(folder, {
    'package.json': jsonLine({ ...manifest(LINKED_PLUGIN), dependencies: { [DEPENDENCY]: '0.0.0' } }),
    'index.js': pluginSource(expected),
  })
  linkFolder(folder, installedPath(profileDir, LINKED_PLUGIN))
}

/**
 * The checks run inside the Host when the plugin is applied, and each failure is a thrown error.
 * `JSON.stringify` turns the values into literals, so the backslashes of a Windows path survive.
 * An undefined `launchPath` is written as the bare word `undefined`, which still compares equal
 * when the snapshot has no `PATH`.
 */
function pluginSource({ pathDir, launchPath }: LinkedPluginExpectations): string {
  return `import { delimiter } from 'node:path'
import { marker } from '${DEPENDENCY}'

const PATH_DIR = ${JSON.stringify(pathDir)}
const LAUNCH_PATH = ${JSON.stringify(launchPath)}
const RUNNER_NAMES = ${JSON.stringify(RUNNER_ENVIRONMENT_NAMES)}

export function apply(ctx) {
  if (marker !== 'profile dependency') throw new Error('linked plugin did not resolve its profile dependency')
  const first = process.env.PATH?.split(delimiter)[0]
  if (first !== PATH_DIR) {
    throw new Error('third-party plugin received ' + first + ' instead of packaged pnpm PATH ' + PATH_DIR)
  }
  if (ctx.get(${JSON.stringify(LAUNCH_ENVIRONMENT_KEY)})?.get('PATH')?.value !== LAUNCH_PATH) {
    throw new Error('third-party plugin received a mutated launch-environment PATH snapshot')
  }
  const leaked = Object.keys(process.env).filter((name) => RUNNER_NAMES.includes(name.toUpperCase()))
  if (leaked.length > 0) throw new Error('third-party plugin received runner-only environment: ' + leaked.join(', '))
}
`
}
