/*
 * Asks the page itself which points drag the window. `dragAreas` yields a predicate there, held by
 * a handle because a function cannot be sent back. Both exports evaluate against such a handle,
 * one over whole rectangles, one at a single point.
 */
import type { Page } from 'playwright-core'
import { type DragsAt, dragAreas } from 'stand-in-shell/drag-areas'
import { expect } from 'vitest'

/** No part of a control that the user can see lies in a drag area, and the window can still be moved. */
export async function expectSoundDragAreas(page: Page): Promise<void> {
  const surveyed = async () => (await page.evaluateHandle(dragAreas)).evaluate(survey)
  // Finite animations end first, so that controls are measured at rest. Endless ones would hang
  // the wait, and a cancelled one rejects, which `allSettled` absorbs.
  await page.evaluate(() =>
    Promise.allSettled(
      document
        .getAnimations()
        .filter(({ effect }) => effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY)
        .map(({ finished }) => finished),
    ),
  )
  expect(await surveyed()).toEqual({ covered: [], movable: true })
}

export async function dragsWindowAt(page: Page, x: number, y: number): Promise<boolean> {
  return (await page.evaluateHandle(dragAreas)).evaluate((dragsAt, { x, y }) => dragsAt(x, y), { x, y })
}

/**
 * Playwright sends this function as source text, so it can use nothing from the module around it.
 */
function survey(dragsAt: DragsAt) {
  // Tries pixel centres inside the viewport, in steps of four across: `left` 10 and `right` 20
  // give x 10.5, 14.5 and 18.5. An empty rectangle yields false.
  function somewhereIn({ left, top, right, bottom }: DOMRect, holds: DragsAt): boolean {
    for (let y = Math.max(top, 0) + 0.5; y < Math.min(bottom, innerHeight); y++)
      for (let x = Math.max(left, 0) + 0.5; x < Math.min(right, innerWidth); x += 4)
        if (holds(x, y)) return true
    return false
  }
  // The strip is transparent, so the user sees what lies under it.
  const seenAt = (x: number, y: number) =>
    document.elementsFromPoint(x, y).find((element) => !element.matches('.tovuDesktopTopDragBar')) ?? null
  const controls = document.querySelectorAll(
    'button, a, input, textarea, select, label, summary, [contenteditable], [role=button], [role=checkbox], [role=menuitem], [role=option], [role=radio], [role=switch], [role=tab]',
  )
  return {
    covered: [...controls]
      .filter((control) =>
        somewhereIn(
          control.getBoundingClientRect(),
          (x, y) => dragsAt(x, y) && control.contains(seenAt(x, y)),
        ),
      )
      .map((control) => control.ariaLabel ?? control.textContent),
    movable: somewhereIn(new DOMRect(0, 0, innerWidth, innerHeight), dragsAt),
  }
}
