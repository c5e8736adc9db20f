/*
 * Checks which branding payloads are refused, and that the store takes a payload only once.
 */
import { expect, test } from 'vitest'
import { parseBrandingPayload } from '../../contracts/branding.ts'
import { desktopBrandingSnapshot, notifyBrandingIfForward } from './store.ts'

const logo = (inner: string) => ({ version: 1, logoMarkSvg: `<svg>${inner}</svg>` })

test.each([
  { version: -1 },
  { version: 1.5 },
  { version: 1, productName: null },
  { version: 1, logoSvg: ' ' },
  { version: 1, logoSvg: '<svg><g/>' },
  logo('<SCRIPT/>'),
  logo('<foreignObject/>'),
  logo('<g\nonload ="x()"/>'),
  logo('<use href = "#a"/>'),
  logo('<use href=data:image/svg+xml,a />'),
])('refuses the payload %j', (payload) => {
  expect(parseBrandingPayload(payload)).toBeUndefined()
})

// The store is module state, so the order of these calls matters: version 1 is newer only the
// first time.
test('takes a newer branding, trimmed and cut, and never the same version again', () => {
  const payload = {
    ...logo('<use xlink:href = "data:image/svg+xml,a"/>'),
    productName: ` ${'n'.repeat(30)}`,
    logoSvg: '',
  }
  expect(notifyBrandingIfForward({ version: 0 })).toBeUndefined()
  const taken = notifyBrandingIfForward(payload)
  // The thirty letters lose their leading blank and are cut to 24, and the empty `logoSvg` leaves
  // no key behind.
  expect(taken).toStrictEqual({ version: 1, productName: 'n'.repeat(24), logoMarkSvg: payload.logoMarkSvg })
  expect(notifyBrandingIfForward(payload)).toBeUndefined()
  expect(desktopBrandingSnapshot()).toBe(taken)
})
