/*
 * Evaluates the probe in a real Chromium, because visibility and position need a true layout, and
 * compares its answer for each small page.
 */
import { chromium } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { requireProgram } from '../../../testing/programs.ts'
import { RENDERER_SURFACE_PROBE } from './surface-probe.ts'

const root = (content: string) => `<div id="root">${content}</div>`

/**
 * The root is examined too. With 2047 children that makes 2048 elements, and the walk ends with
 * `false` just as the limit is reached; one child more leaves an element over, and the answer is
 * `null`.
 */
const PAGES: Record<string, [html: string, answer: boolean | null]> = {
  'no root': ['text', false],
  'white space': [root('<p style="height: 50px"> </p>'), false],
  text: [root('<p><b>text</b></p>'), true],
  'a control': [root('<input>'), true],
  'transparent text': [root('<p style="opacity: 0">text</p>'), false],
  'invisible text': [root('<p style="visibility: hidden">text</p>'), false],
  'text below the viewport': [root('<p style="margin-top: 200vh">text</p>'), false],
  'as many empty elements as it examines': [root('<i></i>'.repeat(2047)), false],
  'more than that': [root('<i></i>'.repeat(2048)), null],
}

test('sees content only where the user would', async (context) => {
  const browser = await chromium.launch({ executablePath: requireProgram('chromium', context) })
  onTestFinished(() => browser.close())
  const page = await browser.newPage()
  for (const [name, [html, answer]] of Object.entries(PAGES)) {
    // Waits for the load event by default; a page still loading would answer `null`.
    await page.setContent(html)
    expect(await page.evaluate(RENDERER_SURFACE_PROBE), name).toBe(answer)
  }
})
