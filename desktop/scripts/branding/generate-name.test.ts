/*
 * Runs generate-name in checkouts whose contract is changed, and compares what the written files
 * then say. The names are read back by loading the two rewritten modules in another process, so
 * the language itself tests the quoting. Refusals must leave the digests of the checkout as they
 * were. The last test scans the package itself for names that a rebrand would miss.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { DESKTOP_PRODUCT_IDENTITY } from '../../src/base/identity.ts'
import { writeFiles } from '../../testing/files.ts'
import { rebrandCheckout } from '../../testing/rebrand-checkout.ts'
import { runScript } from '../../testing/run-script.ts'
import { PACKAGE_ROOT } from '../package-root.ts'
import { readBrandingContract } from './contract.ts'

/**
 * The changes lie over the committed contract. A change to undefined removes the field, since
 * JSON.stringify leaves it out.
 */
const contract = (changes: object) => ({
  'metadata/branding.json': JSON.stringify({ ...readBrandingContract(), ...changes }),
})

/** The two records, as the application would load them. */
async function records(root: string): Promise<unknown> {
  const source = (path: string) => pathToFileURL(join(root, 'desktop/src', path))
  // A process of its own, since this one has already loaded the identity of the package, not that
  // of the checkout.
  const { stdout } = await runScript('--eval', [
    `import { DESKTOP_PRODUCT_IDENTITY } from '${source('base/identity.ts')}'
    import { DEFAULT_DESKTOP_BRANDING } from '${source('contracts/branding.ts')}'
    console.log(JSON.stringify([DESKTOP_PRODUCT_IDENTITY, DEFAULT_DESKTOP_BRANDING]))`,
  ])
  return JSON.parse(stdout)
}

test('names with quotes, escapes and patterns read back as given, and the next rebrand replaces them whole', async () => {
  // The product name has exactly 24 characters, the most allowed. In a plain replacement text $&
  // and $1 would expand, and the backslash that ends the English name must not swallow the closing
  // quote.
  const names = { productName: 'O\'Neil "$&" \\ $1'.padEnd(24, '!'), productNameEn: 'two\nlines\\"\\' }
  const ids = { executableName: 'Next_1+', appId: 'com.example.next' }
  const checkout = rebrandCheckout(contract({ ...names, ...ids, productName: ` ${names.productName} ` }))
  const committed = checkout.digests()

  expect((await checkout.run('generate-name')).status).toBe(0)
  expect(await records(checkout.root)).toMatchObject([
    { ...names, ...ids },
    { version: 0, ...names },
  ])
  expect(JSON.parse(String(checkout.read('desktop/package.json'))).build).toMatchObject({
    productName: names.productName,
    appId: ids.appId,
    win: { executableName: ids.executableName },
    nsis: { shortcutName: names.productName },
  })

  writeFiles(checkout.root, contract({}))
  expect((await checkout.run('generate-name')).stdout).toMatch(/^generate-name: productName → .+ \(.+\)\n/)
  // Byte for byte the committed files, so the awkward literals were matched to their very ends.
  expect(checkout.digests()).toEqual(committed)
})

test('quotes an apostrophe as the formatter does, and falls back to the maker’s English name', async () => {
  const checkout = rebrandCheckout(contract({ productName: "Ned's", productNameEn: undefined }))
  // No English name follows in brackets: the fallback enters the records but not this line.
  expect((await checkout.run('generate-name')).stdout).toMatch(/^generate-name: productName → Ned's\n/)
  expect(String(checkout.read('desktop/src/base/identity.ts'))).toContain(`productName: "Ned's",`)
  const fallback = { productNameEn: 'Dravel Agent' }
  expect(await records(checkout.root)).toMatchObject([fallback, fallback])
})

test('changes nothing for a bad contract, or when the first record has lost a field', async () => {
  const checkout = rebrandCheckout({
    'desktop/src/base/identity.ts': "const identity = { productName: 'Old' }",
  })
  const before = checkout.digests()
  // The first case breaks two fields and names the one checked first. In the last the contract is
  // good: productName is found, productNameEn is not, and the file is written only after its last
  // key is replaced.
  for (const [changes, message] of [
    [{ executableName: 'Two Words', appId: '' }, 'executableName must be a plain ASCII name'],
    [{ appId: 'ai.Dravel' }, 'appId must be a reverse-DNS identifier: "ai.Dravel"'],
    [{ appId: 'agent.' }, 'appId must be a reverse-DNS identifier'],
    [{ dataDirectoryName: undefined }, 'dataDirectoryName must be a plain ASCII directory name'],
    [{ productName: 'x'.repeat(25) }, 'productName missing or too long'],
    [{ productName: 7 }, 'productName missing or too long (>24 chars): ""'],
    [{}, 'pattern not found in src/base/identity.ts'],
  ] as const) {
    writeFiles(checkout.root, contract(changes))
    expect(await checkout.run('generate-name')).toMatchObject({
      status: 1,
      stderr: expect.stringContaining(message),
    })
    expect(checkout.digests()).toEqual(before)
  }
})

test('no shipped source spells a name that a rebrand would leave behind', () => {
  const { productName, productNameEn, executableName, appId } = DESKTOP_PRODUCT_IDENTITY
  const shipped = globSync(['{src,presets,build}/**/*.{ts,tsx,html,yml,nsh}', 'korvel.patch.yml'], {
    cwd: PACKAGE_ROOT,
    exclude: ['**/*.test.*', '**/fixtures'],
  })
  const naming = shipped.filter((file) => {
    const text = readFileSync(join(PACKAGE_ROOT, file), 'utf8')
    return [productName, productNameEn, executableName, appId].some((name) => text.includes(name))
  })
  // Sorted, since the order of the glob is not fixed. package.json holds names too, but the
  // patterns do not cover it.
  expect(naming.sort()).toEqual([join('src/base/identity.ts'), join('src/contracts/branding.ts')])
})
