import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'

export interface ScriptOptions {
  /** Added to this process's environment. */
  readonly env?: NodeJS.ProcessEnv
  readonly cwd?: string
}

/** Runs a command of the tooling to its end. */
export async function runScript(
  script: string,
  args: readonly string[] = [],
  { env, cwd }: ScriptOptions = {},
) {
  const child = spawn(process.execPath, [script, ...args], { cwd, env: { ...process.env, ...env } })
  const [stdout, stderr] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')])
  return { status: child.exitCode, stdout, stderr }
}
