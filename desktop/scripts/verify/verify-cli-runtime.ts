// Proves the command entries that the packaged application uses in place of a system Node. Opens no window.
import { type SpawnSyncReturns, spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { SCRIPT_MODE_VARIABLES, withScriptMode } from '../../src/base/script-mode.ts'
import { NATIVE_BUILD_HEADERS_URL, NATIVE_BUILD_RUNTIME } from '../../src/profiles/packages/policy.ts'
import { runCommand } from '../command.ts'
import { check } from './check.ts'
import { assertNoRunnerEnvironment, cleanEnvironment } from './environment.ts'
import { Installation } from './installation.ts'
import {
  installedPath,
  jsonLine,
  linkFolder,
  releasing,
  withTemporaryFolder,
  writeFolder,
} from './scratch.ts'

/** Everything that the bootstrap imports. */
const LINKED_PACKAGES = [
  '@tarnel-ai/tovu-app-boot',
  '@tarnel-ai/tovu-atomic-write',
  '@tarnel-ai/korvel-plugin-loader',
  '@tarnel-ai/tovu-home-paths',
  '@tarnel-ai/tovu',
  'semver',
]

/**
 * Installing runs a script that writes what it sees of its environment to result.json beside
 * itself. JSON drops undefined values, so an unset variable shows up as a missing key. Script mode
 * names are matched in any case but reported as found, and sorted.
 */
const LIFECYCLE_PROJECT = {
  'package.json': jsonLine({
    name: 'tovu-desktop-pnpm-lifecycle-smoke',
    version: '0.0.0',
    private: true,
    scripts: { install: 'node lifecycle.mjs' },
  }),
  'lifecycle.mjs': `import { writeFileSync } from 'node:fs'
const { env } = process
writeFileSync(new URL('result.json', import.meta.url), JSON.stringify({
  runAsScript: Object.keys(env).filter((name) => ${JSON.stringify(SCRIPT_MODE_VARIABLES)}.includes(name.toUpperCase())).sort(),
  node: env.NODE,
  npmNodeExecPath: env.npm_node_execpath,
  runtime: env.npm_config_runtime,
  target: env.npm_config_target,
  disturl: env.npm_config_disturl,
}))
`,
}

type Finished = Pick<SpawnSyncReturns<string>, 'error' | 'status' | 'stdout' | 'stderr'>

/**
 * A process that could not be started is reported first, because it has neither a status nor any
 * stderr to trim. Without an expectation the exit status alone decides, whereas an empty string
 * demands empty output. Output is trimmed before it is compared.
 */
export function verifyResult(label: string, child: Finished, expected?: string | RegExp): void {
  if (child.error) throw child.error
  check(child.status === 0, `${label} artifact smoke exited ${child.status}: ${child.stderr.trim()}`)
  if (expected === undefined) return
  const output = child.stdout.trim()
  check(
    typeof expected === 'string' ? output === expected : expected.test(output),
    `${label} artifact smoke returned ${JSON.stringify(output)} instead of matching ${expected}`,
  )
}

/** Starts the bootstrap as the packaged shims do. */
function runScriptModeEntry(
  executable: string,
  entry: string,
  args: string[],
  env: NodeJS.ProcessEnv,
): Finished {
  const options = { env: withScriptMode(env), encoding: 'utf8' } as const
  // The flag has to come before the entry, or it would be passed to the script as an argument.
  return spawnSync(executable, ['--expose-internals', entry, ...args], options)
}

function runPnpm(env: NodeJS.ProcessEnv, args: string[], cwd?: string): Finished {
  const options = { env, cwd, encoding: 'utf8' } as const
  // On Windows the pnpm command is a batch file, which cannot be spawned directly and goes through
  // the command processor. The arguments are joined without quoting there, so they must contain no
  // spaces or special characters.
  if (process.platform !== 'win32') return spawnSync('pnpm', args, options)
  // Variable names ignore case on Windows, but a plain environment object does not, so the name is
  // searched for in any spelling. Without one, cmd.exe is used.
  const [, processor = 'cmd.exe'] =
    Object.entries(env).find(([name]) => name.toUpperCase() === 'COMSPEC') ?? []
  return spawnSync(processor, ['/d', '/s', '/c', ['pnpm', ...args].join(' ')], options)
}

function runTovuVersion(installation: Installation, executable: string, root: string): void {
  const child = runScriptModeEntry(
    executable,
    installation.bootstrapPath,
    ['--version'],
    cleanEnvironment(root),
  )
  verifyResult('tovu', child, installation.dependencyVersion('@tarnel-ai/tovu'))
}

/** In a hoisted profile the package lies beside its dependencies, instead of above them. */
function runFlatProfileTovuEntry(installation: Installation, executable: string, root: string): void {
  const { bootstrapPath } = installation.copyInto(root)
  // Each link gives the copied bootstrap a sibling to resolve. A package that the bootstrap starts
  // to import must join LINKED_PACKAGES, or this stage fails even though the version stage passes.
  for (const name of LINKED_PACKAGES) linkFolder(installation.dependencyPath(name), installedPath(root, name))
  const env = { ...cleanEnvironment(root), TOVU_DESKTOP_DEFAULT_PROFILE: 'desktop' }
  const child = runScriptModeEntry(executable, bootstrapPath, ['plugin', '--help'], env)
  verifyResult('flat profile tovu plugin help', child)
}

async function runPackagedPnpmShim(
  installation: Installation,
  executable: string,
  root: string,
): Promise<void> {
  // One object serves the installation, the child processes and the leak checks. A copy made in
  // between would hide variables that the runtime adds to it or fails to take away.
  const env = cleanEnvironment(root)
  const runtime = await installation.installPnpmRuntime(executable, join(root, 'runtime'), env)
  // The leak check has to follow the disposal, and it runs even when the body has failed.
  const dispose = () => {
    runtime.dispose()
    assertNoRunnerEnvironment('pnpm Host PATH disposal', env)
  }
  await releasing(dispose, () => {
    assertNoRunnerEnvironment('pnpm Host PATH installation', env)
    verifyResult('pnpm PATH shim', runPnpm(env, ['--version']), installation.dependencyVersion('pnpm'))
    const expected = lifecycleExpectation(runtime.nodeShimPath, installation.platformVersion)
    verifyLifecycleEnvironment(join(root, 'lifecycle-project'), env, expected)
    assertNoRunnerEnvironment('pnpm Host PATH after child exit', env)
  })
}

/**
 * The result is compared as JSON text, so these keys must stay in the order in which lifecycle.mjs
 * writes them.
 */
function lifecycleExpectation(nodeShimPath: string, platformVersion: string) {
  return {
    // On Windows no batch file can stand for the executable, so descendants must stay in script mode.
    runAsScript: process.platform === 'win32' ? SCRIPT_MODE_VARIABLES : [],
    node: nodeShimPath,
    npmNodeExecPath: nodeShimPath,
    runtime: NATIVE_BUILD_RUNTIME,
    target: platformVersion,
    disturl: NATIVE_BUILD_HEADERS_URL,
  }
}

function verifyLifecycleEnvironment(project: string, env: NodeJS.ProcessEnv, expectation: object): void {
  writeFolder(project, LIFECYCLE_PROJECT)
  // Offline keeps the install away from the network, and the silent reporter is what makes an
  // empty output a fair expectation. The install has to finish before result.json can be read.
  verifyResult(
    'pnpm lifecycle smoke',
    runPnpm(env, ['install', '--offline', '--reporter=silent'], project),
    '',
  )
  const actual = readFileSync(join(project, 'result.json'), 'utf8')
  const expected = JSON.stringify(expectation)
  check(actual === expected, `pnpm lifecycle smoke returned ${actual} instead of ${expected}`)
}

export async function verifyCliRuntime(installation: Installation, executable: string): Promise<void> {
  const stages = {
    'tovu-desktop-cli-smoke-': runTovuVersion,
    'tovu-desktop-flat-cli-smoke-': runFlatProfileTovuEntry,
    'tovu-desktop-pnpm-smoke-': runPackagedPnpmShim,
  }
  // Stages run one at a time in the order listed, each in its own folder, and the first failure
  // stops the rest. Awaiting also covers the stages that return nothing.
  for (const [prefix, stage] of Object.entries(stages)) {
    await withTemporaryFolder(prefix, (root) => stage(installation, executable, root))
  }
}

// Outside Electron, its package exports the path of the executable. ELECTRON_OVERRIDE_DIST_PATH names another.
if (import.meta.main) {
  // Guarded so that importing verifyCliRuntime, as the tests do, starts no run.
  await runCommand(() => verifyCliRuntime(new Installation(), createRequire(import.meta.url)('electron')))
}
