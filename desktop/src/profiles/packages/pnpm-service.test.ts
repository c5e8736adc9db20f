/*
 * Exercises the desktop pnpm service over real child processes, with one script serving both as
 * the pnpm entry and as the Tovu bootstrap. The setup provides the bootstrap, mounts the
 * subprocess plugin and then the service, and disposes the context when the test ends. The scripts
 * report what they were given or stay alive on purpose, so the tests can observe arguments,
 * working folder, exclusion, cancellation and teardown from outside.
 */
import { once } from 'node:events'
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { Context } from '@tarnel-ai/korvel'
import * as subprocess from '@tarnel-ai/tovu-subprocess-local'
import { expect, it, onTestFinished } from 'vitest'
import { packageRuntime } from '../../../testing/package-runtime.ts'
import type { DesktopPnpmBootstrap } from './pnpm-contract.ts'
import * as row from './pnpm-service.ts'

/** The service over real processes, in which both commands are this script. */
async function setUp(script: string, change: Partial<DesktopPnpmBootstrap> = {}) {
  const runtime = packageRuntime({ 'bootstrap.mjs': script })
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  // The service's plugin injects this bootstrap, so it is provided before the plugins are mounted.
  // The change is spread last and therefore wins over the values from the runtime.
  ctx.provide('desktopPnpmBootstrap', {
    ...runtime,
    pnpmBinPath: runtime.tovuBootstrapPath,
    activeProfileName: runtime.profileName,
    activeProfileDir: runtime.profileDir,
    ...change,
  })
  await ctx.plugin(subprocess)
  await ctx.plugin(row)
  return { ctx, pnpm: ctx.desktopPnpm, ...runtime }
}

it("runs pnpm in the profile with the policy, and the plugin command in the caller's folder without", async () => {
  // Setting exitCode instead of calling exit lets the output drain first. The value 3 shows that a
  // failing command resolves done.
  const { pnpm, profileDir, homeDir } = await setUp(
    'console.log(JSON.stringify([process.cwd(), process.env.TOVU_HOME, ...process.argv.slice(2)])); process.exitCode = 3',
  )
  const first = pnpm.run(['remove', 'x'])
  expect(await json(first.stdout)).toEqual([
    profileDir,
    homeDir,
    '--config.strictDepBuilds=false',
    '--config.minimumReleaseAge=0',
    'remove',
    'x',
  ])
  expect(await first.done).toEqual({ exitCode: 3, signal: null })
  // This start is possible only because done was awaited above, which emptied the slot.
  const second = pnpm.runPlugin(['add', 'x'], homeDir)
  expect(await json(second.stdout)).toEqual([homeDir, homeDir, 'plugin', '--profile', 'work', 'add', 'x'])
})

it('admits no second operation until the descendants of the first are gone', async () => {
  // The shell receives the script's pid as $0 and prints its newline only once that process is
  // gone. The first output therefore proves that the wrapper has exited while a descendant still
  // runs. The files go and finished lie in the profile folder, the working directory it inherits.
  const { pnpm, profileDir } = await setUp(`import { spawn } from 'node:child_process'
    const outlive = 'while kill -0 $0; do sleep 0.02; done; echo; until [ -e go ]; do sleep 0.02; done; touch finished'
    spawn('sh', ['-c', outlive, process.pid], { stdio: 'inherit' }).unref()`)
  const { stdout, done } = pnpm.run(['install'])
  await once(stdout, 'data')
  expect(() => pnpm.run(['install'])).toThrow('another desktop pnpm operation is already running')
  writeFileSync(join(profileDir, 'go'), '')
  await done
  expect(existsSync(join(profileDir, 'finished'))).toBe(true)
})

it('ends a running operation when it is cancelled, and with the generation', async () => {
  const { ctx, pnpm } = await setUp('setInterval(() => {}, 1000)')
  const cancelled = pnpm.run(['install'])
  cancelled.cancel()
  expect(await cancelled.done).toEqual({ exitCode: null, signal: 'SIGTERM' })
  const { done } = pnpm.run(['install'])
  await ctx.fiber.dispose()
  // Disposal waits for the operation, so done has already settled here and wins the race. If it
  // were still pending, the plain string would win.
  expect(await Promise.race([done, 'still running'])).toEqual({ exitCode: null, signal: 'SIGTERM' })
  expect(() => pnpm.run(['install'])).toThrow('desktop pnpm generation is closed')
})

it('stays free after a refused or failed start', async () => {
  const { pnpm } = await setUp('', { appExecutable: '/no/such/program' })
  expect(() => pnpm.run([])).toThrow('desktop pnpm argv must not be empty')
  expect(() => pnpm.run(['a\0'])).toThrow('argv must contain only strings without NUL')
  expect(() => pnpm.runPlugin(['a'], '.')).toThrow('plugin invoking directory must be an absolute path')
  expect(() => pnpm.run(['a'], AbortSignal.abort(new Error('enough')))).toThrow('enough')
  await expect(pnpm.run(['a']).done).rejects.toThrow('ENOENT')
  // A second ENOENT shows that a rejected done empties the slot as well. Otherwise this call would
  // throw at once that another operation is running.
  await expect(pnpm.run(['a']).done).rejects.toThrow('ENOENT')
})

it('registers no service for an invalid bootstrap', async () => {
  const bootstrap = { ...(await setUp('')).ctx.desktopPnpmBootstrap, pnpmBinPath: 'pnpm' }
  const ctx = new Context()
  expect(() => new row.DesktopPnpmService(ctx, bootstrap)).toThrow(
    'desktop pnpm pnpm entry must be an absolute path',
  )
  // The bootstrap is checked before the base constructor runs, so the name was never registered on
  // this context.
  expect(ctx.get('desktopPnpm')).toBeUndefined()
})
