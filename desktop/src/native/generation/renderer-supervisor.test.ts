/*
 * Runs the desktop shell end to end and checks how it recovers a product page that crashes, goes
 * blank, hangs or is killed. Most tests begin with startHealthy, then harm the page and wait for
 * its log lines or state to change. Strings given to main run in the main process, where globals
 * such as report carry state from one call to the next. The last test skips startHealthy, because
 * it needs a crash before the first verdict.
 */
import { expect, type TestContext, test } from 'vitest'
import { startNativeShell } from '../../../testing/native-shell.ts'

const PATIENT = { timeout: 60_000 }

/** A product window after a healthy start. Every load of its page reports `globalThis.report`, as a client would. */
async function startHealthy(context: TestContext, { env = {}, probeDeadlineMs = 10_000 } = {}) {
  const native = await startNativeShell(context, env)
  // Timers of 5000 ms run after 200 and those of 10000 after probeDeadlineMs; other delays pass
  // unchanged. The replacement comes before the monitoring and the mount, since a timer that has
  // already started keeps its delay. The first report is sent by hand, and each finished load
  // sends another with whatever report holds at that moment.
  await native.main(`
    const realTimeout = setTimeout
    const shortened = { 5000: 200, 10000: ${probeDeadlineMs} }
    globalThis.setTimeout = (callback, ms, ...rest) => realTimeout(callback, shortened[ms] ?? ms, ...rest)
    globalThis.report = { status: 'healthy' }
    const verdict = runtime.beginRendererBootMonitoring({ commitHealthy() {} })
    await mount()
    const [window] = BrowserWindow.getAllWindows()
    globalThis.renderer = window.contentView.children[0]?.webContents ?? window.webContents
    renderer.on('did-finish-load', () => runtime.reportRendererBoot(report))
    runtime.reportRendererBoot(report)
    await verdict`)
  const window = await native.shell.window('marker=1')
  const log = async () => String(await native.main("return log.join('\\n')"))
  const logged = (text: string) => expect.poll(log, PATIENT).toContain(text)
  return { ...native, window, log, logged }
}

test.for([
  ['a page of its own', {}],
  ['a page under the compatibility chrome', { STAND_IN_PLATFORM: 'darwin' }],
] as const)('reloads %s after a crash without showing a hidden window', async ([, env], context) => {
  const { shell, window, log, logged } = await startHealthy(context, { env })
  await shell.close(window)
  // The crash has to wait until the window is out of sight, or the test could not show that
  // recovery leaves it hidden.
  await shell.until(({ windows }) => !windows[0]?.visible)
  await shell.crash(window)
  await logged('automatic renderer recovery healthy')
  expect((await log()).match(/recovery attempt/g)).toHaveLength(1)
  expect(await shell.eval(window, 'root.textContent')).toBe('Product page')
  expect((await shell.state()).windows).toMatchObject([{ id: window.id, visible: false }])
})

test('reloads a blank page, and logs that the Host still answered', async (context) => {
  const { shell, window, log, logged } = await startHealthy(context)
  // The process stays alive and no crash event comes, so it is the surface probe that has to
  // notice the empty page.
  await shell.eval(window, 'root.replaceChildren()')
  await logged('automatic renderer recovery healthy')
  // The supervisor does not await its forensics, so this line may come before or after the
  // recovery and needs a wait of its own.
  await logged('renderer hang forensics {')
  expect(JSON.parse(/forensics (.*)/.exec(await log())?.[1] ?? '')).toMatchObject({
    reason: 'renderer surface watchdog: page has no visible content',
    unresponsive: false,
    window: { visible: true },
    host: { reachable: true },
    processes: expect.arrayContaining([expect.objectContaining({ type: 'Browser' })]),
  })
})

test('ends the process of a hung page before reloading it', async (context) => {
  const { shell, window, log, logged } = await startHealthy(context, { probeDeadlineMs: 2000 })
  // The endless loop starts from a timer, so that eval can return before the page freezes.
  await shell.eval(window, 'void setTimeout(() => { for (;;); })')
  await logged('renderer surface watchdog: page did not respond')
  await logged('automatic renderer recovery healthy')
  // The supervisor crashes the stuck process itself and expects that exit, so #processGone returns
  // before it logs anything.
  expect(await log()).not.toContain('renderer process gone')
  expect(await shell.eval(window, 'root.textContent')).toBe('Product page')
})

test('leaves a killed page dead until someone turns to its window, and reloads no other page', async (context) => {
  const { shell, main, window } = await startHealthy(context, { env: { STAND_IN_PLATFORM: 'darwin' } })
  // Tells three cases apart: true in a page that lived on, undefined in one that was loaded again,
  // and 'dead' where eval fails.
  const typed = () =>
    Promise.all(
      [0, 1].map((view) => shell.eval({ window: window.id, view }, 'window.typed').catch(() => 'dead')),
    )
  const waysBack = [
    () => shell.close(window).then(() => shell.tray()),
    () => shell.focus().then(() => shell.focus(window)),
    () => shell.tray(),
    () => shell.activate(),
  ]
  for (const [index, turnToWindow] of waysBack.entries()) {
    // Alternates the victim: rounds 0 and 2 kill the first view, rounds 1 and 3 the second. In
    // round 1 the expected state is [true, 'dead'], then [true, undefined].
    const killed = index % 2
    const state = (page: unknown) => (killed ? [true, page] : [page, true])
    await main(`const pages = BrowserWindow.getAllWindows()[0].contentView.children.map((view) => view.webContents)
      // A page's process is known once the page has asked for something.
      for (const page of pages)
        await page.executeJavaScript('window.typed = true; fetch(location).then(() => {}, () => {})')
      process.kill(pages[${killed}].getOSProcessId(), 'SIGKILL')`)
    await expect.poll(typed, PATIENT).toEqual(state('dead'))
    await turnToWindow()
    await expect.poll(typed, PATIENT).toEqual(state(undefined))
  }
})

test('asks when the budget is spent, and again at every show until the user tries again', async (context) => {
  const { shell, main, window, logged } = await startHealthy(context)
  const prompts = (count: number) =>
    shell.until(({ choosers }) => choosers.length === count && choosers, 60_000)
  // From here on every reload reports a failed boot, so a single crash is enough to spend the
  // recovery budget.
  await main("globalThis.report = { status: 'failed', plugins: ['broken'] }")
  await shell.crash(window)
  const [prompt] = await prompts(1)
  expect(prompt?.options).toMatchObject({
    buttons: ['Try recovery again', 'Not now'],
    detail: expect.stringMatching(/\n\nrenderer recovery Loader failed: broken$/),
  })
  // The healthy report has no effect until a reload sends it. Response 1 is 'Not now', which
  // leaves the budget spent, so the next show asks again; response 0 starts the retry.
  await main("runtime.show(); globalThis.report = { status: 'healthy' }")
  await shell.answer({ kind: 'message', response: 1 })
  // While a box is open offerRecovery returns at once, so the next show must wait for the answer.
  // Answered boxes stay in the list, which is why the second one is awaited as a count of 2.
  await shell.until(({ choosers }) => choosers.every(({ answered }) => answered))
  await shell.tray()
  await prompts(2)
  await shell.answer({ kind: 'message', response: 0 })
  await logged('automatic renderer recovery healthy')
})

test('fails the start, and reloads nothing, when the page crashes before its first healthy boot', async (context) => {
  const { shell, main } = await startNativeShell(context)
  // The verdict is stored and not awaited, because the crash below is what settles it.
  await main(
    'globalThis.verdict = runtime.beginRendererBootMonitoring({ commitHealthy() {} }); await mount()',
  )
  await shell.crash(await shell.window('marker=1'))
  expect(await main('return verdict')).toMatchObject({
    report: { status: 'failed', error: expect.stringContaining('renderer process gone (reason: crashed') },
  })
  expect(await main("return log.join('\\n')")).not.toContain('automatic renderer recovery')
})
