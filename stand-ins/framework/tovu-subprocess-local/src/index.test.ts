import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { Context } from '@tarnel-ai/korvel'
import { SandboxPwshExecutor } from '@tarnel-ai/tovu-pwsh-sandbox'
import * as subprocess from '@tarnel-ai/tovu-subprocess-local'
import { assert, expect, onTestFinished, test, vi } from 'vitest'

const stdio = { stdin: 'ignore', stdout: 'pipe', stderr: 'ignore' } as const

async function start(): Promise<Context> {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  await ctx.plugin(subprocess)
  return ctx
}

test('keeps inherited secrets from a child, but not what the caller gives it', async () => {
  for (const name of ['MY_API_KEY', 'tovu_inherited', 'JAVA_HOME']) vi.stubEnv(name, 'parent')
  onTestFinished(() => void vi.unstubAllEnvs())
  const argv = ['sh', '-c', 'echo "$MY_API_KEY,$tovu_inherited,$JAVA_HOME,$TOVU_HOME"']

  const { stdout } = (await start()).subprocess.spawn({
    argv,
    env: { TOVU_HOME: 'given' },
    stdio,
    graceMs: 0,
  })

  expect(stdout && (await text(stdout))).toBe(',,parent,given\n')
})

test('waits for a descendant that outlives the child, and kills one that ignores the request to end', async () => {
  const argv = ['sh', '-c', '(trap "" TERM; echo ready; exec sleep 600) & exit 3']
  const child = (await start()).subprocess.spawn({ argv, stdio, graceMs: 50 })
  assert(child.stdout)
  const pipeClosed = once(child.stdout, 'close')
  const gone = vi.fn()
  void child.waitForExit().then(gone)

  await once(child.stdout, 'data')
  expect(await child.done).toEqual({ exitCode: 3, signal: null })
  expect(gone).not.toHaveBeenCalled()

  child.terminate()
  await Promise.all([child.waitForExit(), pipeClosed])
})

test('rejects the outcome of a program that cannot start', async () => {
  const child = (await start()).subprocess.spawn({ argv: ['/no/such/program'], stdio, graceMs: 0 })
  await expect(child.done).rejects.toThrow('ENOENT')
  await child.waitForExit()
})

test('runs the configured PowerShell through the runner', async () => {
  const ctx = await start()
  await ctx.plugin(SandboxPwshExecutor, { pwshPath: 'echo' })

  const result = await ctx.shell.run({ command: 'Get-Date' })

  expect(result).toMatchObject({ exitCode: 0, stdout: expect.stringMatching(/-Command Get-Date\n$/) })
})
