// For a rebrand: writes the names of the branding contract into the three files that hold them as literals.
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runCommand } from '../command.ts'
import { PACKAGE_ROOT } from '../package-root.ts'
import { type BrandingContract, contractText, readBrandingContract } from './contract.ts'

const DEFAULT_ENGLISH_NAME = 'Dravel Agent'
const MAX_PRODUCT_NAME_LENGTH = 24
const PLAIN_NAME = /^[\w+-]+$/
const REVERSE_DNS = /^[a-z\d.-]+\.[a-z\d.-]+$/
const QUOTED_LITERAL = String.raw`'(?:[^'\\\n]|\\.)*'|"(?:[^"\\\n]|\\.)*"`

/** How one kind of file gives a value to a key. */
interface Syntax {
  key(name: string): string
  literal(value: string): string
  missing(file: string): string
}

/** In the quotes that the formatter would choose, since packaging starts with its check. */
function sourceLiteral(value: string): string {
  const json = JSON.stringify(value)
  if (value.split("'").length > value.split('"').length) return json
  return `'${json.slice(1, -1).replaceAll('\\"', '"').replaceAll("'", "\\'")}'`
}

const MODULE: Syntax = {
  key: (name) => String.raw`\b${name}`,
  literal: sourceLiteral,
  missing: (file) => `pattern not found in ${file} — file layout changed, update this script`,
}

const MANIFEST: Syntax = {
  key: (name) => `"${name}"`,
  literal: (value) => JSON.stringify(value),
  missing: (file) => `${file} no longer declares the installer identity — update this script`,
}

function refuse(problem: string): never {
  throw new Error(`generate-name: ${problem}`)
}

function productNames(contract: BrandingContract) {
  const text = (key: string) => contractText(contract[key]).trim()
  const quoted = (key: string) => JSON.stringify(text(key))
  if (!PLAIN_NAME.test(text('executableName'))) {
    refuse('contract executableName must be a plain ASCII name (it names the .exe and the install directory)')
  }
  if (!REVERSE_DNS.test(text('appId'))) {
    refuse(`contract appId must be a reverse-DNS identifier: ${quoted('appId')}`)
  }
  if (!PLAIN_NAME.test(text('dataDirectoryName'))) {
    refuse(
      `contract dataDirectoryName must be a plain ASCII directory name (it names the per-user application data folder): ${quoted('dataDirectoryName')}`,
    )
  }
  if (text('productName') === '' || text('productName').length > MAX_PRODUCT_NAME_LENGTH) {
    refuse(`contract productName missing or too long (>24 chars): ${quoted('productName')}`)
  }
  return {
    productName: text('productName'),
    englishName: text('productNameEn'),
    executableName: text('executableName'),
    appId: text('appId'),
  }
}

/** Replaces the first literal of each key, and keeps every other byte of the file. */
function rewrite(file: string, syntax: Syntax, values: Record<string, string>): void {
  const path = join(PACKAGE_ROOT, file)
  let text = readFileSync(path, 'utf8')
  for (const [name, value] of Object.entries(values)) {
    const assignment = new RegExp(String.raw`(${syntax.key(name)}\s*:\s*)(?:${QUOTED_LITERAL})`)
    if (!assignment.test(text)) refuse(syntax.missing(file))
    // Through a function, or a `$&` in the name would be taken for a pattern.
    text = text.replace(assignment, (_, key) => key + syntax.literal(value))
  }
  writeFileSync(path, text)
}

await runCommand(() => {
  const { productName, englishName, executableName, appId } = productNames(readBrandingContract())
  const productNameEn = englishName || DEFAULT_ENGLISH_NAME

  rewrite('src/base/identity.ts', MODULE, { productName, productNameEn, executableName, appId })
  rewrite('src/contracts/branding.ts', MODULE, { productName, productNameEn })
  rewrite('package.json', MANIFEST, { productName, shortcutName: productName, executableName, appId })

  console.log(`generate-name: productName → ${productName}${englishName && ` (${englishName})`}`)
  console.log('generate-name: rebuild + restart required (npm run build, then npm start)')
})
