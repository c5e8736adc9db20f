// `npm start`: opens the built application, with the local services when no ERP is configured.
import { runCommand } from '../desktop/scripts/command.ts'
import {
  loadDesktopEnvironment,
  resolveDesktopEnvironmentName,
} from '../desktop/src/launcher/environment/environment-file.ts'
import { chooseShell } from './choose-shell.ts'
import { startLocalServices } from './local-services.ts'
import { runApplication } from './run-application.ts'

const STAND_IN_OPTION = '--stand-in'

await runCommand(async () => {
  const executable = await chooseShell(process.argv.includes(STAND_IN_OPTION))
  const args = process.argv.slice(2).filter((arg) => arg !== STAND_IN_OPTION)
  // A copy, so that values loaded into it stay out of this process's own environment.
  const env = { ...process.env }
  loadDesktopEnvironment(resolveDesktopEnvironmentName(false), {}, env)

  // Must follow the load, which can supply the address; an empty one also starts the services.
  const services = env.DESKTOP_OFFICIAL_API_BASE_URL ? undefined : await startLocalServices(env)
  try {
    process.exitCode = await runApplication(executable, args, env)
  } finally {
    // Runs even when the application throws.
    await services?.close()
  }
})
