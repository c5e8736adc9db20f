// Starts that something gets in the way of: a Host that gives out, a quit, a window closed too early.
import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeDesktopLoginMemory } from '../desktop/src/account/login-memory.ts'
import { writeFiles } from '../desktop/testing/files.ts'
import { confirm, Machine, PATIENTLY, press } from './machine.ts'
import { office } from './office.ts'

/**
 * The cell holds 0, the value waited for, and nothing else has the buffer to wake it. So the
 * thread blocks for good, and no timer, request or signal listener in its JavaScript runs any
 * more.
 */
const FREEZE = 'Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)'

/**
 * Each entry wraps the code for its moment. `boot` runs it inside the plugin's `apply`, while the
 * other runs it in a channel subscriber, once for each request that starts.
 */
const MOMENTS = {
  boot: (code: string) => code,
  'first request': (code: string) => `subscribe('http.server.request.start', async () => { ${code} })`,
}

/** Has the home's Host run the code at that moment. The result waits until it does. */
function meddle(home: string, moment: keyof typeof MOMENTS, code: string): () => Promise<void> {
  // The marker is written just before the injected code runs. The module declares the same name,
  // so that code can use `reached`, `existsSync` and `delay` itself.
  const reached = join(home, 'reached')
  writeFiles(home, {
    'korvel.patch.yml': `- insert:\n    - { id: meddler, name: ${join(home, 'meddler.mjs')} }\n`,
    'meddler.mjs': `
      import { subscribe } from 'node:diagnostics_channel'
      import { existsSync, writeFileSync } from 'node:fs'
      import { setTimeout as delay } from 'node:timers/promises'
      const reached = ${JSON.stringify(reached)}
      export async function apply() { ${MOMENTS[moment](`writeFileSync(reached, ''); ${code}`)} }`,
  })
  // A function rather than a promise, so that the polling starts when a test asks for it, after
  // the launch.
  return () => expect.poll(() => existsSync(reached), PATIENTLY).toBe(true)
}

// The counter lives on `globalThis` because the subscriber runs anew for each request: it goes
// from undefined to 1, and the Host exits when it reaches 5.
test.for([
  {
    fault: 'dies',
    code: 'process.exit(3)',
    failureReason: 'startup-failed',
    detail: 'Tovu Host exited (3)',
  },
  {
    // By then the page is there.
    fault: 'dies at the fifth request',
    code: 'globalThis.requests = 1 + (globalThis.requests ?? 0); if (requests === 5) process.exit(3)',
    failureReason: 'startup-failed',
    detail: 'Tovu Host exited (3)',
  },
  {
    fault: 'never answers',
    code: FREEZE,
    failureReason: 'renderer-timeout',
    detail: 'did not report boot health',
  },
])(
  'a Host that $fault under the opening window leads to an Assistant that can restart',
  async (row, context) => {
    const machine = new Machine(context)
    meddle(machine.tovuHome, 'first request', row.code)
    const shell = await machine.launch()
    expect((await machine.outcome(shell)).details).toMatchObject({
      finalStage: 'renderer-startup',
      failureReason: row.failureReason,
    })
    const { url } = await shell.window('recovery.html')
    // The Assistant's window carries its state in its address, so the failure's detail is decoded
    // from there rather than looked for in the page.
    const state = Buffer.from(URL.parse(url)?.searchParams.get('state') ?? '', 'base64url')
    expect(`${state}`).toContain(row.detail)

    // Without the patch nothing names the meddler any more, so the restarted Host boots
    // undisturbed. Left in place, it would strike the new start too.
    rmSync(join(machine.tovuHome, 'korvel.patch.yml'))
    await press(shell, 'recovery', 'Restart Calvex Agent')
    await confirm(shell, 'Restart')
    expect(await shell.exited, shell.output()).toMatchObject({ code: 0 })
    expect(shell.output()).not.toContain('failed to stop the plugin Host')
    // The first outcome is already marked as seen, so this waits for the relaunch's own run.
    await machine.healthy(shell)
  },
)

test.for(['boot', 'first request'] as const)(
  'a quit while the Host hangs at its %s ends everything in order',
  async (moment, context) => {
    const machine = new Machine(context)
    const reached = meddle(machine.tovuHome, moment, FREEZE)
    const shell = await machine.launch()
    // A signal sent before the marker exists could meet a Host that does not hang yet.
    await reached()

    shell.process.kill('SIGTERM')
    expect(await shell.exited, shell.output()).toMatchObject({ code: 0 })
    await machine.allEnded()
    // `read` gives an empty string for a missing file too, so this holds once the record of the
    // active run is gone.
    expect(machine.read('crash-evidence/active-run.json')).toBe('')
  },
)

test('closing the window before the Host is up ends the application, as closing the sign-in page does', async (context) => {
  const { machine } = await office(context, 'linux')
  // With a remembered user the start goes on past the sign-in page, and the home in use is alice's
  // rather than `tovuHome`.
  await writeDesktopLoginMemory(machine.userData, { userKey: 'alice' })
  const homeDir = join(machine.home, 'dravel', 'alice')
  // Unlike `FREEZE`, this loop yields between its checks, so the Host stays responsive and goes on
  // booting once the marker is deleted.
  const reached = meddle(homeDir, 'boot', 'while (existsSync(reached)) await delay(20)')
  const shell = await machine.launch()
  await reached()

  await shell.close(await shell.until(({ windows }) => windows[0]))
  // Releases the Host after the window is closed: its boot may go on, but the application must
  // still exit with status 0.
  rmSync(join(homeDir, 'reached'))
  await expect.poll(() => shell.process.exitCode, PATIENTLY).toBe(0)
  await machine.allEnded()
})
