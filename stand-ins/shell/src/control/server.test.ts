/*
 * Drives a shell from outside, over its control socket. One test posts scripts straight to `/eval`
 * and compares the raw JSON, which pins the wire format itself. The other starts a main script
 * that throws, and checks that a later call through the client still reports the reason.
 */
import { once } from 'node:events'
import { request } from 'node:http'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../../desktop/testing/files.ts'
import { requireProgram } from '../../../../desktop/testing/programs.ts'
import { openWindow, startFixture } from '../../testing/fixture-app.ts'
import { startShell } from './client.ts'

test('answers a script with a value or an error, never with neither', async (context) => {
  const app = await startFixture(context)
  await openWindow(app)
  // Not through the client, which would hide a change of the wire format.
  const evaluate = async (window: number, script: string) => {
    const call = request({ socketPath: app.shell.socket, method: 'POST', path: '/eval', agent: false })
    const [response] = await once(call.end(JSON.stringify({ window, script })), 'response')
    return json(response)
  }

  expect(await evaluate(1, 'Promise.resolve([1])')).toEqual({ value: [1] })
  // `click()` returns undefined, which JSON cannot carry, so the answer is null plus a flag that
  // tells it from a real null.
  expect(await evaluate(1, 'document.body.click()')).toEqual({ value: null, isUndefined: true })
  expect(await evaluate(1, 'Promise.reject(new Error("no"))')).toEqual({ error: 'Error: no' })
  // One window was opened, so id 2 matches none.
  expect(await evaluate(2, '1')).toEqual({ error: 'There is no window 2' })
})

test('tells a call that comes too late what the application printed', async (context) => {
  requireProgram('chromium', context)
  const folder = temporaryFolder({ 'main.mjs': 'throw new Error("the reason")' })
  const shell = await startShell({ main: join(folder, 'main.mjs') })
  onTestFinished(() => shell.stop())
  await expect(shell.state()).rejects.toThrow('Error: the reason')
})
