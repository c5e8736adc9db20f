/*
 * Checks how rail entries are ordered, and what replacing or removing an entry does to the open
 * one. The second test works on the module's one shared record, and empties it again through its
 * last call.
 */
import { expect, test } from 'vitest'
import {
  type DesktopRailEntry,
  RAIL_SERVICE,
  railSnapshot,
  sortedRailEntries,
  sortedRailFooterEntries,
} from './store.ts'

const entry = (id: string, order?: number, position?: 'bottom'): DesktopRailEntry => ({
  id,
  order,
  position,
  icon: null,
  label: id,
  render: () => id,
})

test('sorts each list by order, then id, and draws no reserved entry', () => {
  // `plain` has no order and counts as 100, between 99 and 101. `alpha` and `zeta` tie at 40, so
  // the id decides.
  const entries = [
    entry('late', 101),
    entry('plain'),
    entry('early', 99),
    entry('zeta', 40, 'bottom'),
    entry('alpha', 40, 'bottom'),
    entry('desktop-user', 20, 'bottom'),
  ]
  expect(sortedRailEntries(entries).map(({ id }) => id)).toEqual(['early', 'plain', 'late'])
  expect(sortedRailFooterEntries(entries).map(({ id }) => id)).toEqual(['alpha', 'zeta'])
  expect(() => RAIL_SERVICE.registerEntry(entry('desktop-user'))).toThrow(
    'rail entry id "desktop-user" is reserved by the framework',
  )
})

test('a replaced entry stays open, and a removed one closes', () => {
  const remove = RAIL_SERVICE.registerEntry(entry('market', 1))
  RAIL_SERVICE.setActiveEntry('market')
  RAIL_SERVICE.registerEntry(entry('market', 2))
  expect(railSnapshot()).toMatchObject({ entries: [{ order: 2 }], activeId: 'market' })
  // The disposer removes by id, so the one from the first registration also takes away the
  // replacement with order 2.
  remove()
  expect(railSnapshot()).toEqual({ entries: [], activeId: undefined })
})
