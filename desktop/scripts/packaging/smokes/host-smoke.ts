// Starts a child of a finished package as the launcher starts the Host, and asks it for one echo. A child
// that missed the script mode would start as a second application instead.
import { spawn } from 'node:child_process'
import { desktopError } from '../../../src/contracts/errors.ts'
import { HOST_SMOKE_ECHO } from '../../../src/contracts/packaged-smokes.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { type PackagedRuntimeContext, resolvePackagedExecutablePath } from '../gates/layout.ts'
import {
  packagedRuntimeRunnable,
  quoted,
  SMOKE_TIMEOUT_MS,
  scriptArguments,
  smokeEnvironment,
} from './runnable.ts'

export interface PackagedHostSmokeResult {
  readonly error?: Error
  readonly status: number | null
  readonly stderr: string
  readonly messages: readonly unknown[]
}

export type PackagedHostSmokeRunner = (
  executable: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
) => Promise<PackagedHostSmokeResult>

export type PackagedHostSmoke = (context: PackagedRuntimeContext) => Promise<void>

export const runPackagedHostChild: PackagedHostSmokeRunner = (executable, args, env) =>
  new Promise((resolve) => {
    const child = spawn(executable, args, {
      env,
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      windowsHide: true,
    })
    const messages: unknown[] = []
    let stderr = ''
    let hasAsked = false

    const settle = (status: number | null, error?: Error) => {
      clearTimeout(timer)
      resolve({ error, status, stderr, messages })
    }
    const timer = setTimeout(() => {
      child.kill('SIGKILL')
      stderr += '\npackaged Host child smoke timed out'
      settle(null)
    }, SMOKE_TIMEOUT_MS)

    child.stdout?.resume()
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      stderr += text
    })
    child.on('message', (message) => {
      messages.push(message)
      // The reply is `ok` too, and by then the child is leaving: asking again would fail a good package.
      if (hasAsked || !isRecord(message) || message.ok !== true) return
      hasAsked = true
      // A child that has gone already is reported by its status, not as a failure to start.
      child.send({ echo: HOST_SMOKE_ECHO }, () => {})
    })
    child.on('error', (error) => settle(null, error))
    child.on('close', (status) => settle(status))
  })

export async function smokePackagedHostChild(
  context: PackagedRuntimeContext,
  run = runPackagedHostChild,
): Promise<void> {
  if (!packagedRuntimeRunnable(context)) return
  const { error, status, stderr, messages } = await run(
    resolvePackagedExecutablePath(context),
    scriptArguments(context, 'lib/packaged-host-smoke.js'),
    smokeEnvironment(),
  )
  if (error) throw desktopError('packaged Host child smoke could not start', { cause: error })
  const isEcho = (message: unknown) =>
    isRecord(message) && message.ok === true && message.echo === HOST_SMOKE_ECHO
  if (status === 0 && messages.some(isEcho)) return
  throw desktopError(
    `packaged Host child smoke failed with status ${status}; messages=${JSON.stringify(messages)}; stderr=${quoted(stderr)}`,
  )
}
