#!/usr/bin/env node
import { existsSync, readFileSync, realpathSync } from 'node:fs'
import { runPluginCommand } from './plugin-command.ts'
import { NAME, openProfile } from './profile.ts'
import { answer, bootProfile, dumpConfig } from './profile-command.ts'

const USAGE = `Usage:
  tovu web [--port <port>]                       serve the Web client
  tovu --profile headless <task>                 run one turn and print the answer
  tovu --profile <name> [--dump-config]          boot a profile, or print its rows
  tovu plugin --profile <name> <pnpm arguments>  add, remove or update a profile's plugins
  tovu --version`

export interface CliOptions {
  /** The `desktop` profile belongs to the desktop application, which alone may pass this. */
  readonly allowDesktopProfile?: boolean
}

/** Runs the process's command line. Rejects when the command cannot start. */
export async function runCli(options: CliOptions = {}): Promise<void> {
  const { profile, args } = takeProfile(process.argv.slice(2))
  const wantsHelp = args.includes('--help') || args.includes('-h')
  if (args[0] === '--version' || args[0] === '-V') return console.log(version())
  // Help for `headless` is not answered here unless it concerns `plugin`: it goes on to boot the
  // profile and prints the usage afterwards.
  if (wantsHelp && (profile !== 'headless' || args[0] === 'plugin')) return console.log(USAGE)
  // Comes after version and help, which work without a profile.
  if (profile === undefined) throw new Error(`a profile is required\n${USAGE}`)
  if (profile === 'desktop' && !options.allowDesktopProfile) {
    throw new Error('the desktop profile can only be used through the desktop application')
  }

  const dir = openProfile(profile)
  if (args[0] === 'plugin') process.exitCode = await runPluginCommand(dir, args.slice(1))
  else if (args.includes('--dump-config')) console.log(dumpConfig(dir).trimEnd())
  else {
    // For a profile other than `headless` the function returns with the context still alive, and
    // the process goes on until `exit` is called or a signal arrives.
    const ctx = await bootProfile(dir, args)
    if (profile !== 'headless') return
    try {
      console.log(wantsHelp || args.length === 0 ? USAGE : await answer(ctx, args.join(' ')))
    } finally {
      // Runs when the turn throws too, so the context is disposed before the error reaches the
      // caller.
      await ctx.fiber.dispose()
    }
  }
}

/**
 * Separates the profile from the remaining arguments. `web --port 1` gives the profile `web` and
 * `--port 1`. `--profile=a hello` is first split into `--profile`, `a`, `hello`; the first two are
 * then taken out and `hello` remains. A final `--profile` without a value leaves the profile
 * undefined, just as if it had not been given.
 */
function takeProfile(given: readonly string[]): { profile?: string; args: string[] } {
  if (given[0] === 'web') return { profile: 'web', args: given.slice(1) }
  const args = given.flatMap((arg) => (arg.startsWith('--profile=') ? arg.split(/=(.*)/, 2) : arg))
  const at = args.indexOf('--profile')
  return at < 0 ? { args } : { profile: args[at + 1], args: args.toSpliced(at, 2) }
}

function version(): string {
  return JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8')).version
}

const [, script] = process.argv
// Starts the command line only if this module is the script Node was given, so another program can
// import `runCli` without running it. The path is resolved first because a command may be started
// through a link, whose own path differs from the module's.
if (script && existsSync(script) && realpathSync(script) === import.meta.filename) {
  await runCli().catch((cause: unknown) => {
    console.error(`${NAME}: ${cause instanceof Error ? cause.message : String(cause)}`)
    process.exitCode = 1
  })
}
