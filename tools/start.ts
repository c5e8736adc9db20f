// `npm start`: opens the built application, with the local services when no ERP is configured.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { runCommand } from '../desktop/scripts/command.ts'
import { attempt } from '../desktop/src/contracts/attempt.ts'
import {
  loadDesktopEnvironment,
  resolveDesktopEnvironmentName,
} from '../desktop/src/launcher/environment/environment-file.ts'
import { chooseShell } from './choose-shell.ts'
import { startLocalServices } from './local-services.ts'
import { WORKSPACE_ROOT } from './workspace.ts'

async function open(executable: string, args: readonly string[], env: NodeJS.ProcessEnv): Promise<number> {
  // In a group of its own, so that Ctrl-C reaches it once, through us: twice would cut its shutdown short.
  const detached = process.platform !== 'win32'
  const main = join(WORKSPACE_ROOT, 'desktop', 'lib', 'main.js')
  const application = spawn(executable, [main, ...args], { env, detached, stdio: ['ignore', 'pipe', 'pipe'] })
  application.stdout.pipe(process.stdout)
  application.stderr.pipe(process.stderr)

  // After a restart the first process is gone, and its successor is known only by the group.
  const interrupt = () =>
    application.kill('SIGINT') || attempt(() => process.kill(-Number(application.pid), 'SIGINT'))
  let interrupted = false
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      if (!interrupted) interrupt()
      interrupted = true
    })
  }
  // Every relaunch inherits the pipes, so they close only when the application has really ended.
  const [code] = await once(application, 'close')
  return interrupted ? 130 : (code ?? 1)
}

await runCommand(async () => {
  const args = process.argv.slice(2)
  const executable = await chooseShell(args.includes('--stand-in'))
  const env = { ...process.env }
  loadDesktopEnvironment(resolveDesktopEnvironmentName(false), {}, env)

  const services = env.DESKTOP_OFFICIAL_API_BASE_URL ? undefined : await startLocalServices(env)
  try {
    process.exitCode = await open(
      executable,
      args.filter((arg) => arg !== '--stand-in'),
      env,
    )
  } finally {
    await services?.close()
  }
})
