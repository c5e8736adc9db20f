import { flushCompileCache, registerHooks } from 'node:module'
import { pathToFileURL } from 'node:url'
import { app } from './api/app.ts'
import { findChromium } from './chromium/executable.ts'
import { locateApplication } from './process/application.ts'
import { cpuUsageMeter } from './process/metrics.ts'

const API_URL = new URL('./electron.ts', import.meta.url).href
const LONGEST_DELAY_MS = 2 ** 31 - 1

/** Runs the application's main script. A start that cannot succeed ends with one message and status 1. */
export async function start(): Promise<void> {
  const main = await prepare().catch((error: Error) => fail(error.message))
  await import(pathToFileURL(main).href).catch((error: unknown) => fail(describe(error)))
  flushCompileCache()
  setImmediate(() => app.becomeReady())
}

async function prepare(): Promise<string> {
  process.argv.splice(1, 1)
  findChromium()
  const application = locateApplication(process.resourcesPath, process.argv.slice(1))
  app.adopt(application)
  behaveAsMainProcess()
  registerHooks({
    resolve: (specifier, context, nextResolve) =>
      specifier === 'electron' || specifier === 'electron/main'
        ? { url: API_URL, shortCircuit: true }
        : nextResolve(specifier, context),
  })
  const socket = process.env.STAND_IN_CONTROL
  if (socket) await (await import('./control/server.ts')).serveControl(socket)
  return application.main
}

function behaveAsMainProcess(): void {
  Object.assign(process, { type: 'browser', defaultApp: !app.isPackaged, getCPUUsage: cpuUsageMeter() })
  // An application ends when it says so, not when it has nothing left to wait for.
  setInterval(() => {}, LONGEST_DELAY_MS)
  unlessHandled('SIGINT', () => app.quit())
  unlessHandled('SIGTERM', () => app.quit())
  unlessHandled('unhandledRejection', (reason) => console.error(`Unhandled rejection: ${describe(reason)}`))
}

function unlessHandled(event: string, fallback: (value: unknown) => void): void {
  const emitter: NodeJS.EventEmitter = process
  emitter.on(event, (value: unknown) => {
    if (emitter.listenerCount(event) === 1) fallback(value)
  })
}

/** The stack alone: a load failure keeps its address in a property, and an address may hold a secret. */
function describe(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error)
}

function fail(message: string): never {
  console.error(message)
  process.exit(1)
}
