/*
 * Uses the tray's tools as a user would and checks what comes of them outside the menu: requests
 * to a release server, an archive on disk, and a terminal session. Each test starts a healthy
 * application of its own with the environment or platform that it needs.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { globSync } from 'node:fs'
import { join } from 'node:path'
import { startReleaseStorage } from 'stand-in-services/release-storage'
import { expect, onTestFinished, test } from 'vitest'
import { requireProgram } from '../desktop/testing/programs.ts'
import { confirm, Machine, PATIENTLY, pageOf } from './machine.ts'

test('a manual update check makes one request and shows one panel', async (context) => {
  const releases = await startReleaseStorage()
  onTestFinished(releases.close)
  releases.publish('99.0.0')
  const shell = await new Machine(context, { env: releases.environment }).start()

  await shell.tray('Check for Updates…')
  await (await pageOf(shell, 'desktop-dialog.html')).getByText('99.0.0').first().waitFor()
  await shell.close(await shell.window('desktop-dialog.html'))
  // Waits until the panel is gone and the menu offers the check again. Counting earlier could miss
  // a second request.
  await shell.until(
    ({ tray, windows }) => windows.length === 1 && tray.some(({ label }) => label === 'Check for Updates…'),
  )
  expect(releases.requests).toHaveLength(1)
})

test('exports a diagnostic archive after asking, in Chinese for a Chinese system', async (context) => {
  const unzip = requireProgram('unzip', context)
  const shell = await new Machine(context, { env: { LANG: 'zh_CN.UTF-8' } }).start()
  await shell.tray('导出诊断信息…')
  await confirm(shell, '导出')

  const archive = await shell.until(({ opened }) => opened.at(0))
  // `-Z1` lists the names in the archive, one a line, without unpacking it.
  expect(execFileSync(unzip, ['-Z1', archive], { encoding: 'utf8' })).toMatch(/startup\.jsonl/)
})

test("the terminal's commands run in the active profile", async (context) => {
  const SHELL = requireProgram('bash', context)
  const machine = new Machine(context, { platform: 'darwin' })
  const shell = await machine.start()
  await shell.tray('Open Tovu Terminal')

  // There is no Terminal application here, so the test opens the script that it would have been given.
  const scripts = () => globSync(join(machine.userData, 'cli/*/welcome.command'))
  await expect.poll(scripts, PATIENTLY).toHaveLength(1)
  const input = `node -p '"in " + process.cwd()'; echo "pnpm $(pnpm --version)"; tovu --dump-config; exit\n`
  // The commands arrive through standard input, and `exit` ends the session. `setsid` detaches it
  // from the terminal of the test run.
  const { stdout } = spawnSync('setsid', scripts(), {
    input,
    encoding: 'utf8',
    env: { ...process.env, HOME: machine.home, SHELL },
  })
  expect(stdout).toContain(`in ${join(machine.tovuHome, 'profiles', 'desktop')}`)
  // The `s` flag lets the dot cross line ends, as the version and the dumped configuration are on
  // different lines.
  expect(stdout).toMatch(/pnpm 11\.8\.0.*tovu-web-app/s)
})
