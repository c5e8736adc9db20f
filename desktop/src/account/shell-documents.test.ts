/*
 * Checks that the packaged logo becomes a PNG data URL, and that a missing or oversized file gives
 * null.
 */
import { randomBytes } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { readLoginLogoDataUrl, userLoginLogoPath } from './shell-documents.ts'

test("the product's logo fits into the page's address, and one that would not is left out", async () => {
  expect(await readLoginLogoDataUrl(userLoginLogoPath())).toMatch(/^data:image\/png;base64,iVBOR/)

  const photograph = join(temporaryFolder(), 'app-icon.png')
  expect(await readLoginLogoDataUrl(photograph)).toBeNull()
  // Base64 turns 1,500,000 bytes into 2,000,000 characters, well over the limit of 1,048,576.
  writeFileSync(photograph, randomBytes(1_500_000))
  expect(await readLoginLogoDataUrl(photograph)).toBeNull()
})
