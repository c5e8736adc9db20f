import { join } from 'node:path'
import { removeVariables, SCRIPT_MODE_VARIABLES } from '../../src/base/script-mode.ts'
import { check } from './check.ts'

/** These may exist only inside the processes that the command shims start. Any letter case counts. */
export const RUNNER_ENVIRONMENT_NAMES: readonly string[] = [
  ...SCRIPT_MODE_VARIABLES,
  'NPM_CONFIG_RUNTIME',
  'NPM_CONFIG_TARGET',
  'NPM_CONFIG_DISTURL',
]

function namesPresent(environment: NodeJS.ProcessEnv, names: readonly string[]): string[] {
  return Object.keys(environment).filter((name) => names.includes(name.toUpperCase()))
}

export function assertNoRunnerEnvironment(label: string, environment: NodeJS.ProcessEnv): void {
  const leaked = namesPresent(environment, RUNNER_ENVIRONMENT_NAMES)
  check(leaked.length === 0, `${label} leaked runner-only environment variables: ${leaked.join(', ')}`)
}

/** For a child: no runner-only variable, and a home in the folder, where its stores and caches then go. */
export function cleanEnvironment(folder: string): NodeJS.ProcessEnv {
  const home = join(folder, 'home')
  const places = {
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, 'roaming'),
    LOCALAPPDATA: join(home, 'local'),
    XDG_CACHE_HOME: join(home, 'cache'),
    XDG_CONFIG_HOME: join(home, 'config'),
    XDG_DATA_HOME: join(home, 'data'),
    XDG_STATE_HOME: join(home, 'state'),
    PNPM_HOME: join(home, 'pnpm'),
    TOVU_HOME: join(home, 'tovu'),
  }
  const environment = { ...process.env }
  removeVariables(environment, [...RUNNER_ENVIRONMENT_NAMES, ...Object.keys(places)])
  return { ...environment, ...places }
}

/** Takes variables out of this process's environment. The result puts back exactly what was there. */
export function suspendVariables(names: readonly string[]): () => void {
  const recorded = namesPresent(process.env, names).map((name) => [name, process.env[name]])
  removeVariables(process.env, names)
  return () => {
    removeVariables(process.env, names)
    Object.assign(process.env, Object.fromEntries(recorded))
  }
}
