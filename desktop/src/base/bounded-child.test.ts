/*
 * Runs real shell and Node children through runBoundedChild to check each way a run can be cut
 * short and what is left afterwards. Most scripts create a `ready` file once their traps are set,
 * so that the abort cannot come too early.
 */
import { chmodSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { hasEnded } from '../../testing/processes.ts'
import { type BoundedChildOptions, runBoundedChild } from './bounded-child.ts'

/**
 * The minute-long limits keep out of the way: a test lowers just the one it is about.
 */
const LIMITS = { cwd: '/', env: process.env, timeoutMs: 60_000, maxOutputBytes: 16, graceMs: 60_000 }

function shell(script: string, options: Partial<BoundedChildOptions> = {}) {
  return runBoundedChild('/bin/sh', ['-c', script], { ...LIMITS, ...options })
}

/** Runs the script, and aborts it once it has made the file `ready`. */
async function abortWhenReady(script: string, options: Partial<BoundedChildOptions> = {}) {
  const cwd = temporaryFolder()
  const controller = new AbortController()
  const run = shell(script, { ...options, cwd, signal: controller.signal })
  await vi.waitUntil(() => existsSync(join(cwd, 'ready')), 30_000)
  controller.abort()
  return run
}

it('accepts exactly the cap on each stream, and stops at one byte more', async () => {
  const full = await shell('printf abcd; printf efgh >&2; exit 3', { maxOutputBytes: 4 })
  expect([full.exitCode, `${full.stdout}`, `${full.stderr}`, full.stopped]).toEqual([
    3,
    'abcd',
    'efgh',
    undefined,
  ])
  // The fifth byte passes the cap of 4, and its whole chunk is dropped, hence the empty stderr.
  const over = await shell('printf abcde >&2', { maxOutputBytes: 4 })
  expect([over.stopped, `${over.stderr}`]).toEqual([{ reason: 'output' }, ''])
})

it('stops at the deadline when a descendant holds the output after the child has left', async () => {
  // The shell exits at once, but `sleep` inherited its pipes, so `close` does not come before the
  // deadline.
  expect(await shell('sleep 600 &', { timeoutMs: 50 })).toMatchObject({ stopped: { reason: 'deadline' } })
})

it('kills a child that ignores the terminate signal', async () => {
  const result = await abortWhenReady('trap "" TERM; touch ready; sleep 600', { graceMs: 20 })
  expect(result).toMatchObject({ signal: 'SIGKILL', stopped: { reason: 'abort' } })
})

it('leaves no descendant behind, even one that ignores the signal and holds no pipe', async () => {
  // `exec` keeps the ignored signal, and the redirection lets the pipes close without this
  // process.
  const descendant = '(trap "" TERM; touch ready; exec sleep 600) >/dev/null 2>&1'
  // The leader prints the descendant's id and exits within the grace period, so only the final
  // group kill can end the descendant.
  const result = await abortWhenReady(`trap 'echo $!; exit 0' TERM; ${descendant} & wait`)
  expect(result).toMatchObject({ exitCode: 0, stopped: { reason: 'abort' } })
  await vi.waitUntil(() => hasEnded(Number(result.stdout)), 30_000)
})

it('has Windows end the descendants while the child that leads to them is still there', async () => {
  const taskkill = 'System32/taskkill.exe'
  // Stands in for taskkill: it checks the flags and sends USR1 to the id in `$2`.
  const root = temporaryFolder({ [taskkill]: '#!/bin/sh\n[ "$1 $3 $4" = "/pid /t /f" ] && kill -USR1 $2\n' })
  chmodSync(join(root, taskkill), 0o700)
  vi.stubEnv('SystemRoot', root)
  onTestFinished(() => void vi.unstubAllEnvs())
  // Ignores the SIGTERM of `child.kill()`, so exit code 5 shows that taskkill reached it alive.
  // The short sleeps let the shell run its trap soon.
  const child = `trap '' TERM; trap 'exit 5' USR1; touch ready; while :; do sleep 0.02; done`
  expect(await abortWhenReady(child, { platform: 'win32' })).toMatchObject({ exitCode: 5 })
})

it('does not wait for a descendant that has left the group with the output', async () => {
  // The 17 bytes on stderr exceed the cap of 16, and are sent only once the id is written to
  // stdout.
  const detach = `const child = require('node:child_process').spawn('sleep', ['600'], { detached: true, stdio: 'inherit' })
    process.stdout.write(String(child.pid), () => process.stderr.write('x'.repeat(17)))`
  const result = await runBoundedChild(process.execPath, ['-e', detach], { ...LIMITS, graceMs: 500 })
  const pid = Number.parseInt(`${result.stdout}`, 10)
  // The detached `sleep` is outside the group and outlives the run, so the test ends it itself.
  onTestFinished(() => void process.kill(pid))
  expect(result.stopped).toEqual({ reason: 'output' })
})

it('reports a program that cannot start, and starts nothing after an abort', async () => {
  const missing = await runBoundedChild('/no/such/program', [], LIMITS)
  expect(missing.stopped).toMatchObject({ reason: 'error', error: { code: 'ENOENT' } })
  await expect(shell('true', { signal: AbortSignal.abort('enough') })).rejects.toBe('enough')
})
