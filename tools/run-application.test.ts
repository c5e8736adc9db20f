/*
 * Tests that interrupting the command also ends an application that has restarted into another
 * process. One test goes through `start.ts` and a restart into Safe Mode; the other calls
 * `runApplication` on a small fixture shell. Both expect status 130.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../desktop/testing/files.ts'
import { confirm, Machine, PATIENTLY } from '../e2e/machine.ts'

test('`npm start` keeps its services through a restart, and Ctrl-C then ends everything in order', async (context) => {
  const machine = new Machine(context, { executable: process.execPath })
  const shell = await machine.start(join(import.meta.dirname, 'start.ts'), '--stand-in')
  await shell.tray('Enter Safe Mode…')
  await confirm(shell, 'Restart in Safe Mode')
  await machine.healthy(shell)
  // Any answer will do: fetch rejects only if the service is no longer there.
  await fetch(String(machine.host()?.env.DESKTOP_OFFICIAL_API_BASE_URL))

  // Once from the terminal, and once more as npm passes it on.
  shell.process.kill('SIGINT')
  shell.process.kill('SIGTERM')
  expect(await shell.exited).toMatchObject({ code: 130 })
  await machine.allEnded()
  expect(machine.read('crash-evidence/active-run.json')).toBe('')
  expect(shell.output()).not.toContain('Tovu Host exited')
})

test('Ctrl-C reaches a relaunch that has left the terminal behind', async () => {
  const HOME = temporaryFolder()
  const script = `
    const { runApplication } = await import('${import.meta.resolve('./run-application.ts')}')
    process.exitCode = await runApplication(process.argv[1], [], process.env)`
  const shell = join(import.meta.dirname, 'fixtures', 'restarting-shell.js')
  // A home of its own keeps the run marker apart from that of an application in real use.
  const command = spawn(process.execPath, ['-e', script, shell], {
    env: { ...process.env, HOME, XDG_CONFIG_HOME: HOME },
    stdio: 'inherit',
  })
  onTestFinished(() => void command.kill('SIGKILL'))
  // Listens before the signal is sent, since an earlier exit would be missed.
  const exited = once(command, 'exit')
  await expect
    .poll(() => existsSync(join(HOME, 'CalvexAgent/crash-evidence/active-run.json')), PATIENTLY)
    .toBe(true)

  // Waits for the marker first, because `runApplication` finds a relaunched process through it.
  command.kill('SIGINT')
  expect([(await exited)[0], existsSync(join(HOME, 'interrupted'))]).toEqual([130, true])
})
