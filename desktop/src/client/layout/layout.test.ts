/*
 * Checks the column arithmetic and the layout state, partly together: the frame tests feed
 * snapshots of a real DesktopLayoutState into frameGeometry, so they cover what a user's action
 * does to the final widths.
 */
import { expect, test, vi } from 'vitest'
import { computeDesktopColumns, frameGeometry } from './columns.ts'
import { DesktopLayoutState } from './state.ts'

// In the second row 800 - 56 - 400 leaves 344 for a wish of 450. In the third only 244 is left,
// under the minimum of 300, so the right sidebar gets nothing.
test.each([
  [1000, 0, 450, [56, 494, 450]],
  [800, 0, 450, [56, 400, 344]],
  [700, 0, 450, [56, 644, 0]],
  [1440, 9999, 0, [420, 1020, 0]],
  [3000, 100, 2900, [264, 636, 2100]],
])('in %i pixels, the wishes %i and %i give %j', (viewport, sidebar, rightbar, widths) => {
  expect(Object.values(computeDesktopColumns(viewport, sidebar, rightbar))).toEqual(widths)
})

test('a narrow frame collapses the sidebar without forgetting its width', () => {
  const layout = new DesktopLayoutState()
  const at = (viewport: number) => frameGeometry(layout.getSnapshot(), viewport, 90)
  layout.setSidebar(333.5)
  layout.setNarrow(true)
  expect(at(1000)).toMatchObject({ collapsed: true, columns: { sidebar: 90 } })
  // Counting the open sidebar would leave 1000 - 334 - 400 = 266, too little for a right sidebar.
  layout.toggleSidebar()
  // The right sidebar still counts as fitting, because opening it collapses the left one again.
  expect(at(1000)).toMatchObject({ collapsed: false, columns: { sidebar: 334 }, naturalRightbar: 450 })
  layout.openRightbar(true, false)
  expect(at(1000).columns).toEqual({ sidebar: 90, center: 460, rightbar: 450 })
  layout.setNarrow(false)
  expect(at(1440).columns.sidebar).toBe(334)
})

test('selecting a panel supersedes navigation, and a panel that goes gives way to the conversation', () => {
  const panels = new Set(['files'])
  const layout = new DesktopLayoutState((id) => panels.has(id))
  const columns = layout.getSnapshot()
  const listener = vi.fn()
  layout.subscribe(listener)

  const [first, second] = [layout.beginNavigation(), layout.beginNavigation()]
  expect(() => layout.selectPanel('other')).toThrow(
    'layout.selectPanel: main panel "other" is not registered',
  )
  // The refused selection threw before it could abort anything, so the second navigation is still
  // live.
  expect([first.aborted, second.aborted]).toEqual([true, false])
  layout.selectPanel('files')
  layout.selectPanel('files')
  expect(second.aborted).toBe(true)

  panels.clear()
  layout.retainMainPanels()
  expect(layout.getPanelInfo()).toEqual({ activePanelId: null })
  expect(layout.getSnapshot()).toBe(columns)
  // One call for 'files' and one for the return to the conversation; selecting 'files' again
  // publishes nothing.
  expect(listener).toHaveBeenCalledTimes(2)
})
