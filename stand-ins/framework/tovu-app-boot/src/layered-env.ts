import { statSync } from 'node:fs'
import { join } from 'node:path'
import { parseEnv } from 'node:util'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import {
  createLaunchEnvironmentSnapshot,
  type LaunchEnvironmentLayer,
  type LaunchEnvironmentSnapshot,
} from '@tarnel-ai/tovu-launch-environment'
import { readOptionalText } from './documents.ts'

/** Whatever folder the application happens to start in must not be able to steer it. */
const STEERING_VARIABLE = /^(TOVU_|DESKTOP_|ELECTRON_|NODE_OPTIONS$)/i

/** Adds the `.env` files of the working folder and the home to the environment. A set variable stays. */
export function loadLayeredEnv(name: string, cwd: string = process.cwd()): LaunchEnvironmentSnapshot {
  const projectFile = join(cwd, '.env')
  const userFile = join(resolveTovuHome(), '.env')
  const project = Object.entries(readVariables(name, projectFile)).filter(
    ([key]) => !STEERING_VARIABLE.test(key),
  )
  const layers: LaunchEnvironmentLayer[] = [
    { source: 'process', values: { ...process.env } },
    { source: 'project-env', values: Object.fromEntries(project), path: projectFile },
    { source: 'user-env', values: readVariables(name, userFile), path: userFile },
  ]
  for (const [key, value] of layers.flatMap((layer) => Object.entries(layer.values)))
    process.env[key] ??= value
  return createLaunchEnvironmentSnapshot(layers)
}

function readVariables(name: string, path: string): LaunchEnvironmentLayer['values'] {
  // A folder of this name is usually a Python environment.
  if (!statSync(path, { throwIfNoEntry: false })?.isFile()) return {}
  return parseEnv(readOptionalText(name, path) ?? '')
}
