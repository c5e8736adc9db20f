// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { renderer } from '../../../testing/render.ts'
import { readPageState } from './page-address.ts'
import { DesktopProfileSelector } from './profile-selector.tsx'
import { RecoveryNoticeSurface } from './recovery-notice.tsx'

/**
 * Gives the texts in document order, so comparing the whole array also checks how many elements
 * match.
 */
const texts = (selector: string) => [...document.querySelectorAll(selector)].map((each) => each.textContent)

test('reads a state only when it is a record within the limit', () => {
  // The message is chosen to need both replacements in readPageState. Its question marks start at
  // byte 18, a multiple of three, so ??? encodes to Pz8_ and >>> to Pj4-; the Chinese characters
  // check the UTF-8 decoding.
  const search = (state: unknown) => `?state=${Buffer.from(JSON.stringify(state)).toString('base64url')}`
  expect(readPageState(100, search({ message: '错误???>>>' }))).toEqual({ message: '错误???>>>' })
  // In turn: no state, text that atob rejects, JSON that is no record, null, and a record over the
  // limit, whose 111 bytes encode to 148 characters.
  for (const refused of ['', '?state=%%%', search('text'), search(null), search({ long: 'x'.repeat(100) })]) {
    expect(readPageState(100, refused)).toBeUndefined()
  }
})

test('offers only the other selectable profiles, and says so when there are none', async () => {
  const render = renderer()
  const labels = {
    title: '',
    description: '',
    current: '(current)',
    select: '(select)',
    empty: '(empty)',
    create: '',
  }
  const profiles = [
    { name: 'desktop', current: true, selectable: true },
    { name: 'broken', current: false, selectable: false },
    { name: 'work', current: false, selectable: true },
  ]
  // Gives an address for any name, so a link that is missing was held back by the profile's own
  // flags.
  const props = { labels, selectHref: (name: string) => `#${name}` }
  await render(<DesktopProfileSelector {...props} profiles={profiles} />)
  expect(document.body.textContent).toBe('desktop(current)brokenwork(select)')
  await render(<DesktopProfileSelector {...props} profiles={profiles.slice(0, 2)} />)
  expect(document.body.textContent).toBe('desktop(current)broken(empty)')
})

test('a newer notice replaces the one on screen', async () => {
  const render = renderer()
  // Repeating the first notice must not add a toast, and the second must take its place, so one
  // dialog is expected each time.
  for (const body of ['first', 'first', 'second']) {
    await render(<RecoveryNoticeSurface notice={{ tone: 'error', title: 'Failed: ', body }} />)
    expect(texts('[role="dialog"]')).toEqual([`Failed: ${body}`])
  }
})
