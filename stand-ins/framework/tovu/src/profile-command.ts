/*
 * Prints a profile's rows, boots the profile, or runs one agent turn in a booted context. The dump
 * and the boot both take their patches from `loadLayers`, in the same order. `answer` works on the
 * context that `bootProfile` resolves to and does not dispose it.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent'
import { boot, composeEntries, loadLayeredEnv, stringifyRows } from '@tarnel-ai/tovu-app-boot'
import { provideCommandLine } from '@tarnel-ai/tovu-command-line'
import { LAUNCH_ENVIRONMENT_KEY } from '@tarnel-ai/tovu-launch-environment'
import { textOf } from '@tarnel-ai/tovu-session'
import { loadLayers, NAME } from './profile.ts'

export function dumpConfig(dir: string): string {
  const layers = loadLayers(dir)
  const rows = composeEntries(layers.map((layer) => layer.patches))
  // The labels are written as `#` lines ahead of the rows, in the order in which the layers are
  // composed.
  return `${layers.map(({ label }) => `# == ${label}\n`).join('')}${stringifyRows(rows)}`
}

/** Resolves once the profile is ready. It runs until a row asks to exit or the process is told to end. */
export function bootProfile(dir: string, args: readonly string[]): Promise<Context> {
  const environment = loadLayeredEnv(NAME)
  const rootConfig = join(dir, 'korvel.yml')
  // Overwritten at each boot, so edits to this file do not last; changes belong in a patch file.
  writeFileSync(rootConfig, '[]\n')
  const setup = (ctx: Context): void => {
    // Disposes the context before the process ends, so that plugins can clean up. The signals and
    // the command line service share this function, and the latter can pass a code of its own.
    const exit = (code: number) => void ctx.fiber.dispose().then(() => process.exit(code))
    for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => exit(0))
    ctx.provide(LAUNCH_ENVIRONMENT_KEY, environment)
    provideCommandLine(ctx, { args, exit })
  }
  const patches = loadLayers(dir).flatMap((layer) => layer.patches)
  return boot(NAME, rootConfig, patches, setup, pathToFileURL(join(dir, 'package.json')).href)
}

/** One turn in the working folder; gives the agent's last words. */
export async function answer(ctx: Context, task: string): Promise<string> {
  const session = ctx.sessions.create({ cwd: process.cwd() })
  const reason = await ctx.agents.prompt(session.header.id, task)
  if (reason.kind !== 'completed') throw new Error(reason.message ?? `the turn ended as ${reason.kind}`)
  // Events after the last assistant message are passed over. A completed turn without such a
  // message falls back to an empty content list.
  return textOf(session.events.findLast((event) => event.type === 'assistant/message')?.data.content ?? [])
}
