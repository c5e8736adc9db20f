/*
 * Runs the two avatar probes as separate commands against a real Chromium page and compares what
 * they print. Styles are set first without the rail and then with it, which covers both the
 * missing avatar and the full report. The last steps break the page and the address to check exit
 * status and error line.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { serve } from '../../../testing/http.ts'
import { requireProgram } from '../../../testing/programs.ts'
import { runScript } from '../../../testing/run-script.ts'

const STYLES = `
  <style data-plugin-css="tovu-plugin-desktop/rail">.other{border-radius:1px}.ant-avatar{color:red}
    @media screen{.tovuDesktopRail .ant-avatar{border-radius:50%;width:36px;height:36px}}</style>
  <style>${'.ant-avatar{border-radius:4px}'.repeat(11)}</style>`
/**
 * The first avatar lies outside the rail, so a probe that ignored the rail would report the wrong
 * element.
 */
const RAIL = `<i class="ant-avatar"></i>
  <nav class="tovuDesktopRail"><button style="border-radius:8px"><div class="ant-avatar mine"></div></button></nav>`

const run = (command: string, args: string[]) =>
  runScript(join(import.meta.dirname, `cdp-avatar-${command}.ts`), args)

test('reports the avatar’s radius rules from a real page', async (context) => {
  const profile = temporaryFolder()
  // Port 0 lets Chromium pick a free port, which it writes to the first line of
  // `DevToolsActivePort` in the profile folder.
  const browser = await chromium.launchPersistentContext(profile, {
    executablePath: requireProgram('chromium', context),
    args: ['--remote-debugging-port=0'],
  })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  const { targetInfo } = await (await browser.newCDPSession(page)).send('Target.getTargetInfo')
  const [port] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  const address = `ws://127.0.0.1:${port}/devtools/page/${targetInfo.targetId}`
  async function answer(command: string, label: string) {
    const { status, stdout } = await run(command, [address])
    expect([status, stdout.slice(0, label.length)]).toEqual([0, label])
    return JSON.parse(stdout.slice(label.length))
  }

  await page.setContent(STYLES)
  expect(await answer('audit', 'AUDIT: ')).toEqual({ error: 'avatar not rendered yet' })
  // Twelve rules match, but the probe counts after cutting the list to three.
  expect(await answer('probe', 'RULES: ')).toMatchObject({ ruleCount: 3, avatar: null, button: null })

  await page.setContent(STYLES + RAIL)
  expect(await answer('audit', 'AUDIT: ')).toEqual({
    avatarClass: 'ant-avatar mine',
    computed: { borderRadius: '50%', background: 'rgba(0, 0, 0, 0)', width: '36px', height: '36px' },
    radiusRules: [
      { source: 'tovu-plugin-desktop/rail', selector: '.tovuDesktopRail .ant-avatar', radius: '50%' },
      ...Array(9).fill({ source: 'runtime-cssinjs', selector: '.ant-avatar', radius: '4px' }),
    ],
  })
  expect(await answer('probe', 'RULES: ')).toMatchObject({
    rules: [
      expect.stringMatching(/^\.tovuDesktopRail .*\}$/),
      ...Array(2).fill('.ant-avatar{border-radius:4px}'),
    ],
    avatar: { borderRadius: '50%' },
    button: { borderRadius: '8px' },
  })

  // The trailing `0` keeps the expression from evaluating to the function itself, which Playwright
  // would call.
  await page.evaluate('document.querySelector = () => { throw new Error("broken page") }; 0')
  expect(await run('audit', [address])).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/^ERR: Error: broken page/),
  })
})

test('fails without an address, and on one that is no WebSocket', async () => {
  // A plain HTTP server that answers without upgrading, so the handshake fails and the socket's
  // error handler reports it.
  const { port } = await serve((_, response) => response.end())
  expect((await run('probe', [])).status).toBe(1)
  expect(await run('probe', [`ws://127.0.0.1:${port}`])).toMatchObject({
    status: 1,
    stderr: expect.stringMatching(/^WS \S/),
  })
})
