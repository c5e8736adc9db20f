/*
 * Runs the reads, updates, migrations and mirror of the settings document against real files in
 * temporary folders. A test stores some text, calls one of the writers, then checks the file's
 * text where comments and layout must survive, or its parsed values where only the meaning counts.
 * Failing cases also check that the file was left unchanged. The platform is passed wherever the
 * default mode affects the outcome, so results do not depend on the machine running the tests.
 */
import { readdirSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { parse } from 'yaml'
import { temporaryFolder } from '../../../testing/files.ts'
import { loadSettingsDocument } from './document.ts'
import {
  defaultDesktopSetupWizardSettings,
  readDesktopSetupWizardSettings as read,
  updateDesktopSetupWizardSettings as update,
} from './leaves.ts'
import {
  migrateDesktopBrowserAccessSettings as browserAccess,
  migrateDesktopShellModeSettings as shellMode,
  migrateDesktopWindowMaterialSettings as windowMaterial,
} from './migrations.ts'
import { mirrorDesktopProfilePreferences } from './mirror.ts'

/**
 * On linux an absent mode means `compatibility`, a mode that can grant browser access. LAN
 * inherits it and relies on that.
 */
const DEFAULTS = defaultDesktopSetupWizardSettings('linux')
/**
 * At 150 characters this is wider than the 80 columns at which the YAML library folds by default,
 * so a writer that refolded untouched text would be caught.
 */
const LONG = 'word '.repeat(30)
/**
 * `lan` needs `openBrowser: true` beside it, because an update resets the exposure to `loopback`
 * when browser access is off.
 */
const LAN = { ...DEFAULTS, windowsMaterial: 'mica', openBrowser: true, networkExposure: 'lan' } as const

/**
 * Bytes are accepted so that a test can store invalid UTF-8. `text` reads the file again at each
 * call and so sees what an update wrote.
 */
function document(content: string | Uint8Array, name = 'settings.yaml') {
  const path = join(temporaryFolder({ [name]: content }), name)
  return { path, text: () => readFileSync(path, 'utf8') }
}

describe('an update', () => {
  it('creates a document only for values that are not the defaults', async () => {
    const folder = temporaryFolder()
    const path = join(folder, 'new/settings.yml')
    await update(path, DEFAULTS, 'linux')
    // Not even the parent folder `new` may appear, since an absent document already reads as the
    // defaults.
    expect(readdirSync(folder)).toEqual([])
    await update(path, LAN, 'linux')
    expect(read(path, 'linux')).toEqual(LAN)
  })

  it('keeps comments, order and everything that is not its own', async () => {
    // The long id is beyond the integers a JavaScript number holds exactly, so passing it through
    // one would alter its last digits. The material is the one value in this text that may change.
    const before = (material: string) =>
      `# mine\nother:\n  id: 12345678901234567890\n  note: ${LONG}end\n` +
      `tovu-desktop:\n  # inside\n  port: 1\n  windowsMaterial: ${material} # after\n`
    const { path, text } = document(before('acrylic'))
    await update(path, LAN, 'linux')
    // `windowsMaterial` is replaced in place with its comment kept, while the missing `mode` is
    // added after the section's last leaf. More leaves follow it, hence `toContain`.
    expect(text()).toContain(`${before('mica')}  mode: compatibility\n`)
  })

  // The third column is what the other sections must still parse to. In the alias case the new
  // leaves must not reach `shared`, which keeps just its port; under the 1.1 directive `yes` must
  // stay a boolean.
  it.each([
    ['settings.yaml', '', {}],
    ['settings.yaml', '---\n', {}],
    ['settings.yaml', '\uFEFF{}\n', {}],
    ['settings.yaml', 'shared: &it\n  port: 1\ntovu-desktop: *it\n', { shared: { port: 1 } }],
    ['settings.yaml', '%YAML 1.1\n---\nother: {a: yes}\n', { other: { a: true } }],
    ['settings.yaml', 'other:\n  scale: 1.\n', { other: { scale: 1 } }],
    ['settings.yaml', `other: "${LONG}\\n \\nb"\n`, { other: `${LONG}\n \nb` }],
    ['settings.yaml', 'other: | # mine\n', { other: '' }],
    ['settings.yaml', 'other: >\n  a:\n   - b \n   \n  c\n', { other: 'a:\n - b \n \nc\n' }],
    ['settings.JSON', '\uFEFF{"other":{"a":[1]}}', { other: { a: [1] } }],
  ])('extends %s holding %j', async (name, content, others) => {
    const { path, text } = document(content, name)
    await update(path, LAN, 'linux')
    expect(read(path, 'linux')).toEqual(LAN)
    // Both namespaces that an update owns are taken out, so that `rest` holds the user's sections
    // alone.
    const { 'tovu-desktop': _desktop, 'tovu-desktop-notifications': _switches, ...rest } = parse(text())
    expect(rest).toEqual(others)
  })

  it.each(['# mine\n', '---\n# mine\n', '--- # mine\n', '~ # mine\n', '%YAML 1.1\n---\n# mine\n'])(
    'keeps the comment of the otherwise empty %j',
    async (content) => {
      const { path, text } = document(content)
      await update(path, LAN, 'linux')
      expect(read(path, 'linux')).toEqual(LAN)
      expect(text()).toContain('# mine\n')
    },
  )

  // Writing through either anchor would alter `other` too. In the second case `enabled` has to go
  // from false to true, and `other.muted` would follow it.
  it.each([
    'tovu-desktop: &it {port: 1}\nother: *it\n',
    'tovu-desktop-notifications: {enabled: &it false}\nother: {muted: *it}\n',
  ])('fails rather than change another namespace through the anchor in %j', async (content) => {
    const { path, text } = document(content)
    await expect(update(path, LAN, 'linux')).rejects.toThrow('without changing other settings')
    expect(text()).toBe(content)
  })

  it('drops browser access that the mode or the switch does not grant', async () => {
    const { path } = document('')
    const closed = { openBrowser: false, networkExposure: 'loopback' }
    // The returned value is the normalised one, not an echo of the request: `advanced` has no
    // browser access, so `openBrowser` turns false and the exposure falls back to `loopback`.
    expect(await update(path, { ...LAN, mode: 'advanced' })).toMatchObject(closed)
    expect(await update(path, { ...LAN, openBrowser: false })).toMatchObject(closed)
  })

  // An empty `tovu-desktop:` is null, which counts as a wrong value and not as a missing section.
  it.each([
    ['a.json', '', 'JSON could not be parsed'],
    ['a.yaml', Buffer.from([0xff]), 'document must contain valid UTF-8'],
    ['a.yaml', 'a: [', 'YAML could not be parsed: '],
    ['a.yaml', '- a', 'root must be a map of namespace sections'],
    ['a.yaml', 'tovu-desktop:', 'tovu-desktop must be a map'],
    ['a.yaml', 'tovu-desktop: {mode: impossible}', 'tovu-desktop.mode must be'],
    ['a.yaml', 'tovu-desktop-notifications: {enabled: sometimes}', 'enabled must be a boolean'],
  ])('leaves %s holding %j as it is', async (name, content, problem) => {
    const { path } = document(content, name)
    await expect(update(path, LAN)).rejects.toThrow(`invalid Setup Wizard settings document: ${problem}`)
    await expect(windowMaterial(path)).rejects.toThrow(problem)
    // Compared as bytes, because a lone 0xff does not survive being decoded to text.
    expect(readFileSync(path)).toEqual(Buffer.from(content))
  })

  it('is parsed once until it changes, and a writer leaves what others have read', async () => {
    const { path } = document('other: 1\ntovu-desktop: {}\n')
    const { root, save } = loadSettingsDocument(path)
    expect(loadSettingsDocument(path).root).toBe(root)
    // Both saves start from the same loaded document, so the second must build on the first, and
    // neither may modify the `root` already handed out. Integers are read as bigints, hence `1n`.
    for (const openBrowser of [true, false]) await save({ 'tovu-desktop': { openBrowser } })
    expect(root).toEqual({ other: 1n, 'tovu-desktop': {} })
    expect(loadSettingsDocument(path).root).toEqual({ other: 1n, 'tovu-desktop': { openBrowser: false } })
  })

  it('follows a linked folder, but no linked document', async () => {
    const folder = temporaryFolder({ 'home/settings.yaml': '' })
    symlinkSync('home', join(folder, 'linked'))
    await update(join(folder, 'linked/settings.yaml'), LAN, 'linux')
    expect(read(join(folder, 'home/settings.yaml'), 'linux')).toEqual(LAN)

    const link = join(folder, 'settings.yaml')
    symlinkSync('home/settings.yaml', link)
    await expect(update(link, LAN)).rejects.toThrow('document must be a regular file')
  })
})

const OFF = 'openBrowser: false, networkExposure: loopback'
// `lan` alone turns `openBrowser` on under linux, where the absent mode allows it, but is
// withdrawn under win32. In the `advanced` to `compatibility` case no browser leaves are added,
// since the stored ones already agree with the new mode.
it.each([
  ['networkExposure: lan', 'linux', 'networkExposure: lan, openBrowser: true', browserAccess],
  ['networkExposure: lan', 'win32', OFF, browserAccess],
  ['mode: extended, openBrowser: true', 'linux', `mode: extended, ${OFF}`, browserAccess],
  ['windowsMaterial: acrylic, port: 1', 'win32', 'windowsMaterial: off, port: 1', windowMaterial],
  ['mode: advanced', 'linux', 'mode: compatibility', shellMode],
  ['mode: compatibility, openBrowser: true', 'darwin', `mode: advanced, ${OFF}`, shellMode],
])('migrates %s on %s to %s, once', async (before, platform, after, migrate) => {
  const { path, text } = document(`tovu-desktop: {${before}}`)
  // The array is evaluated in order, so the second call sees the repaired document and has nothing
  // left to do.
  expect([await migrate(path, platform), await migrate(path, platform)]).toEqual([true, false])
  expect(parse(text())).toEqual(parse(`tovu-desktop: {${after}}`))
})

describe('the mirror', () => {
  it("applies the profile's choices under the fixed mode and keeps the device's materials", async () => {
    const { path } = document('tovu-desktop: {macosMaterial: off}')
    const notifications = { ...DEFAULTS.notifications, enabled: false }
    // LAN's `mica` and `compatibility` must both be ignored: materials come from the document and
    // the mode from the platform. Under `advanced` the requested browser access then falls away as
    // well.
    await mirrorDesktopProfilePreferences(path, { ...LAN, notifications, market: 'disabled' }, 'darwin')
    expect(read(path, 'darwin')).toEqual({
      ...DEFAULTS,
      mode: 'advanced',
      macosMaterial: 'off',
      notifications,
    })
  })

  it('withdraws a stored browser access that the Host would refuse', async () => {
    const { path, text } = document('tovu-desktop: {openBrowser: true}')
    // Read on win32, the stored `true` already counts as false, so the update finds no difference.
    // It is the migration after it that corrects the file.
    await mirrorDesktopProfilePreferences(path, { ...DEFAULTS, market: 'disabled' }, 'win32')
    expect(parse(text())['tovu-desktop'].openBrowser).toBe(false)
  })
})
