import { type SpawnOptions, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createRequire } from 'node:module'
import { basename, dirname, join } from 'node:path'
import { errorMessage } from '../src/contracts/errors.ts'

/** Runs a command's body; a failure ends the command with one message and status 1. */
export async function runCommand(body: () => unknown): Promise<void> {
  try {
    await body()
  } catch (cause) {
    console.error(errorMessage(cause))
    process.exitCode = 1
  }
}

/** Runs a child on this terminal, and fails unless it ends with status 0. */
export async function runChild(
  command: string,
  args: readonly string[],
  options: SpawnOptions = {},
): Promise<void> {
  const [status, signal] = await once(spawn(command, args, { stdio: 'inherit', ...options }), 'close')
  if (status !== 0)
    throw new Error(`${[basename(command), ...args].join(' ')} exited with ${status ?? signal}`)
}

/** How a packaging command starts its children, so that a caller can drive the sequence without them. */
export type ChildRunner = (
  command: string,
  args: readonly string[],
  cwd: string,
  env: NodeJS.ProcessEnv,
) => void

/** `runChild` for a command that is one straight sequence. A failure to start is thrown as it is. */
export const runChildSync: ChildRunner = (command, args, cwd, env) => {
  const { error, status, signal } = spawnSync(command, args, { cwd, env, stdio: 'inherit' })
  if (error) throw error
  if (status !== 0) throw new Error(`${[command, ...args].join(' ')} exited with ${status ?? signal}`)
}

/** The script behind a command of an installed package. */
export function toolEntry(packageName: string, command: string, from: string = import.meta.url): string {
  const require = createRequire(from)
  const manifest = require.resolve(`${packageName}/package.json`)
  const { bin } = require(manifest)
  return join(dirname(manifest), typeof bin === 'string' ? bin : bin[command])
}

/** Runs a command of an installed package without a shell, which its `.bin` wrapper needs on Windows. */
export function runTool(
  packageName: string,
  command: string,
  args: readonly string[],
  options?: SpawnOptions,
): Promise<void> {
  return runChild(process.execPath, [toolEntry(packageName, command), ...args], options)
}
