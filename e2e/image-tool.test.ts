/*
 * Has the assistant draw a picture and follows it from the file on disk to the thumbnail and the
 * full preview. The page's `fetch` is replaced before the request, so the first read of the image
 * fails and the retry can be tested. The preview is then opened three times and closed in a
 * different way each time.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { expectSoundDragAreas } from '../desktop/testing/drag-areas.ts'
import { PATIENTLY } from './machine.ts'
import { ask, office, signIn } from './office.ts'

test('a turn draws a picture into the working directory; its thumbnail recovers from a failed read and opens a preview', async (context) => {
  const { machine, erp, gateway } = await office(context, 'darwin')
  const shell = await machine.launch()
  const page = await signIn(machine, shell, erp, 'alice')
  await page.evaluate(() => {
    const online = fetch
    // The `online` event puts the real `fetch` back, so the test decides when reading works again.
    addEventListener('online', () => Object.assign(window, { fetch: online }))
    window.fetch = (address, init) =>
      String(address).endsWith('sessions.image')
        ? Promise.reject(new Error('offline'))
        : online(address, init)
  })
  await ask(page, 'draw a sunset')

  const [picture] = globSync(join(machine.home, 'dravel/alice/**/generated-*.png'))
  // A PNG file starts with a byte that is not text, followed by these three letters.
  expect(readFileSync(String(picture)).toString('latin1', 1, 4)).toBe('PNG')
  expect(gateway.chats[0]?.messages[0]?.content).toMatch(/一律用简体中文书写.*相同的语言。$/)

  const row = page.locator('.tovuDesktopImageRow')
  expect(await row.getByText('The image failed to load').getAttribute('title')).toContain('offline')
  expect(await row.textContent()).toContain(picture)
  await page.evaluate(() => dispatchEvent(new Event('online')))
  await row.getByRole('button', { name: 'Retry' }).click()

  const thumbnail = row.getByRole('button', { name: /^View original: generated-/ })
  const preview = page.getByRole('dialog', { name: /^generated-/ })
  // The last way clicks near the left edge, beside the picture.
  for (const close of [
    () => page.keyboard.press('Escape'),
    () => preview.getByRole('button', { name: 'Close preview' }).click(),
    () => page.mouse.click(20, 300),
  ]) {
    await thumbnail.click()
    // The natural width stays 0 until the image is decoded, so 480 proves that it really loaded.
    await expect
      .poll(
        () => preview.getByRole('img').evaluate((image: HTMLImageElement) => image.naturalWidth),
        PATIENTLY,
      )
      .toBe(480)
    // A click on the picture itself must leave the preview open.
    await preview.getByRole('img').click()
    expect(await preview.boundingBox()).toEqual(
      await page.evaluate(() => ({ x: 0, y: 0, width: innerWidth, height: innerHeight })),
    )
    await expectSoundDragAreas(page)
    await close()
    await preview.waitFor({ state: 'detached' })
  }
})
