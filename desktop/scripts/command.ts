import { type SpawnOptions, spawn } from 'node:child_process'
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

/** Runs a command of an installed package without a shell, which its `.bin` wrapper needs on Windows. */
export function runTool(
  packageName: string,
  command: string,
  args: readonly string[],
  options?: SpawnOptions,
): Promise<void> {
  const require = createRequire(import.meta.url)
  const manifest = require.resolve(`${packageName}/package.json`)
  return runChild(
    process.execPath,
    [join(dirname(manifest), require(manifest).bin[command]), ...args],
    options,
  )
}
