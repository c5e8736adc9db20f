/*
 * Boots a Host in the test's own process and drives it through its routes and its root context.
 * `bootInProcess` hands each Host test a connection, the root and a spy for the pnpm release. The
 * tests then check what reaches the shared log sink, how restart requests are merged and which
 * settings lead to one. The last test calls `apply` on a bare context instead.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { Context } from '@tarnel-ai/korvel'
import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { connectToHost, testHostStart } from '../../testing/host.ts'
import { DESKTOP_MENU_ACTION_PATH } from '../contracts/routes.ts'
import { DESKTOP_LOG_LIMITS, LogFileSink } from '../diagnostics/logs/file-sink.ts'
import { startInProcessDesktopHost } from './in-process.ts'
import { Config } from './shell/config.ts'
import { apply } from './shell/plugin.ts'

/**
 * Asks for the user switch on purpose: `startInProcessDesktopHost` overrides it with false, so a
 * false `available` later proves the override and not the input.
 */
async function bootInProcess(logSink?: LogFileSink) {
  const start = testHostStart({ canSwitchUser: true })
  const releasePnpmRuntime = vi.fn()
  const root = await startInProcessDesktopHost(start, { logSink, releasePnpmRuntime })
  return { ...(await connectToHost(start)), root, releasePnpmRuntime }
}

it('serves the same routes from the main process, without seeds, a log of its own or a user switch', async () => {
  const logSink = new LogFileSink(temporaryFolder(), DESKTOP_LOG_LIMITS)
  const written = vi.spyOn(logSink, 'write')
  const host = await bootInProcess(logSink)
  host.runtime.runMenuAction.mockImplementation(() => {
    throw new Error('no window')
  })
  expect((await host.post(DESKTOP_MENU_ACTION_PATH, { action: 'copy' })).status).toBe(500)
  host.root.logger.debug('hidden')
  // The new level takes effect on the running root: the same debug call is dropped before this
  // update and written after it.
  await host.root.settings.update('tovu-desktop', { logLevel: 'debug' })
  host.root.logger.debug('shown')

  const lines = written.mock.calls.map(([, line]) => line).join('\n')
  // The `s` flag lets `.*` cross the joined line breaks, so the match also fixes the order: the
  // failed action comes before `shown`.
  expect(lines).toMatch(/failed to application menu copy: no window.*shown/s)
  expect(lines).not.toContain('hidden')
  expect(readFileSync(join(host.homeDir, 'settings.yaml'), 'utf8')).not.toContain('ui-chat')
  expect([existsSync(host.host.logDirectory), host.root.desktopUserSwitch.available]).toEqual([false, false])
  await host.stop()
  expect([host.releasePnpmRuntime.mock.calls.length, host.runtime.shells.size]).toEqual([1, 0])
})

it('makes one restart request of many, and none once the generation has ended', async () => {
  const { root, runtime, stop } = await bootInProcess()
  const { desktopActions: actions, desktopSettingsController: controller } = root
  for (const _ of [1, 2, 3]) controller.restart().afterResponse?.()
  await nextTurn()
  expect(runtime.requestRestart).toHaveBeenCalledOnce()
  await expect(root.settings.update('tovu-desktop', { mode: 'advanced' })).rejects.toThrow(
    'macOS and Windows',
  )

  runtime.requestRestart.mockClear().mockRejectedValueOnce(new Error('not now'))
  await expect(actions.requestRestart()).rejects.toThrow('not now')
  await Promise.all([actions.requestRestart(), actions.requestRestart()])
  await actions.requestRestart()
  // The rejected request makes the first call and the three after it share the second, so a
  // failure leaves a later request free to try again. `mockClear` took the earlier request out of
  // this count.
  expect(runtime.requestRestart).toHaveBeenCalledTimes(2)

  await stop()
  await expect(actions.requestRestart()).rejects.toThrow('desktopActions service disposed')
  expect(() => actions.openTerminal()).toThrow('desktopActions service disposed')
})

it('asks for a restart only while a start-up setting differs from the one that runs', async () => {
  const { root, runtime } = await bootInProcess()
  // Returns a running total, as the mock is not cleared in between: port 43189 brings it to 1,
  // going back to 0 adds none, and `mica` makes it 2. The two turns leave time for a request that
  // comes after the update has resolved.
  const restartsAfter = async (patch: object) => {
    await root.settings.update('tovu-desktop', patch)
    await nextTurn()
    await nextTurn()
    return runtime.requestRestart.mock.calls.length
  }
  expect(await restartsAfter({ logLevel: 'warn', openBrowser: true })).toBe(0)
  expect(await restartsAfter({ port: 43189 })).toBe(1)
  expect(await restartsAfter({ port: 0 })).toBe(1)
  expect(await restartsAfter({ windowsMaterial: 'mica' })).toBe(2)
})

it('only reminds of the launcher in an ordinary boot of the framework', () => {
  const stderr = vi.spyOn(process.stderr, 'write').mockReturnValue(true)
  onTestFinished(() => stderr.mockRestore())
  apply(new Context(), Config({}))
  expect(stderr).toHaveBeenCalledExactlyOnceWith(expect.stringContaining('requires the desktop launcher'))
})
