/*
 * Prepares whole profiles in temporary homes and checks the rows that result. Tests write patch
 * files, manifests and settings into a home, and `compose` runs `prepareDesktopProfile` on it and
 * then the framework's own `composeEntries`, so they judge the final rows and not just the
 * patches. The groups go from an empty home through the desktop's rows, the order of layers and
 * the machine-wide patch to what the launcher enforces, and end with the Ferrow bridge.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { evaluate, isExpression } from '@tarnel-ai/korvel-plugin-loader'
import { composeEntries } from '@tarnel-ai/tovu-app-boot'
import { describe, expect, test } from 'vitest'
import { temporaryFolder, writeFiles } from '../../../testing/files.ts'
import { installBundle, installPackage, WEB_BUNDLES, writeProfile } from '../../../testing/profiles.ts'
import { FR_PACKAGE_NAME, FR_ROW_ID } from './ferrow-bridge.ts'
import { prepareDesktopProfile } from './prepare.ts'
import type { DesktopProfilePreparationHooks } from './prepared-profile.ts'

const MACHINE_PATCH = 'korvel.patch.yml'
const USER_PATCH = 'profiles/desktop/korvel.patch.yml'

interface Composition extends DesktopProfilePreparationHooks {
  platform?: NodeJS.Platform
  profileName?: string
  statePath?: string
  telemetry?: string
}

/**
 * The platform is fixed to `darwin` unless a test names another, so the results do not depend on
 * the machine that runs them. Options that are not picked out by name are passed on as hooks.
 */
function compose(
  home: string,
  { platform = 'darwin', profileName, statePath, telemetry, ...hooks }: Composition = {},
) {
  const prepared = prepareDesktopProfile(telemetry, home, platform, profileName, statePath, undefined, hooks)
  const rows = composeEntries([prepared.patches])
  return {
    ...prepared,
    ids: rows.map(({ id }) => id),
    // Finds top-level rows only. A row inside a group has to be looked up in that group's
    // `config`.
    row: (id: string) => rows.find((row) => row.id === id),
  }
}

/**
 * JSON is also valid YAML, so this text can be written straight into a patch file.
 */
const inserting = (...rows: object[]) => JSON.stringify([{ insert: rows }])

describe('an empty home', () => {
  test('composes into plain data, the same each time', () => {
    const home = temporaryFolder()
    const prepared = prepareDesktopProfile('', home, 'darwin')
    expect(prepared).toMatchObject({
      mode: 'advanced',
      port: 43120,
      bareModuleBaseUrl: pathToFileURL(join(home, 'profiles/desktop/package.json')).href,
      settingsDocument: join(home, 'settings.yaml'),
      frEnabled: false,
      requiresDependencyMigration: false,
    })
    expect(readFileSync(prepared.rootConfig, 'utf8')).toBe('[]\n')
    // Has to be read before the second preparation. A file that was replaced by a new one would
    // normally show another inode number.
    const { ino } = statSync(prepared.rootConfig)
    // The round trip through JSON drops functions and keys set to `undefined`, and `toStrictEqual`
    // notices a missing key. Equality therefore shows that the result holds neither.
    expect(JSON.parse(JSON.stringify(prepared))).toStrictEqual(prepareDesktopProfile('', home, 'darwin'))
    expect(statSync(prepared.rootConfig).ino, 'needs no space on a full disk').toBe(ino)
  })

  const EVERYWHERE = ['session-telemetry-otel', 'llm-tarnel', 'ui-trajectory', 'webserver']
  test.each([
    ['linux', [], []],
    ['darwin', ['ui-layout'], []],
    [
      'win32',
      ['ui-layout', 'directory-picker', 'pwsh-sandbox'],
      [
        'desktop-directory-picker-browse-host',
        'desktop-directory-picker-browse-surface',
        'desktop-windows-pwsh-sandbox',
      ],
    ],
  ] as const)('switches off and adds the right rows on %s', (platform, off, added) => {
    const { ids, row } = compose(temporaryFolder(), { platform })
    // Compares with `true` itself, so a row whose `disabled` is an expression, such as
    // `desktop-terminal`, is not counted as switched off.
    expect(ids.filter((id) => id && row(id)?.disabled === true).sort()).toEqual(
      [...EVERYWHERE, ...off].sort(),
    )
    // The extra one is for `desktop-webserver`, which has to come last. With three added rows this
    // takes the last four, and with none it takes the web server's row alone.
    expect(ids.slice(-added.length - 1)).toEqual([...added, 'desktop-webserver'])
  })
})

describe('the desktop layer', () => {
  const own = (entry: string) => ({ id: `desktop-${entry}`, name: `tovu-plugin-desktop/${entry}` })

  test('adds its ten rows, in order, right after those of the Web application', () => {
    const { profile, patches } = compose(temporaryFolder())
    const frameworkPatches = profile.layers.flatMap((layer) => layer.patches)
    // With n patches from the bundles, index n is the first patch after them, and that one must
    // insert the desktop's rows.
    expect(patches[frameworkPatches.length]?.insert).toEqual([
      { id: 'desktop-shell', name: 'tovu-plugin-desktop', config: { mode: 'advanced' } },
      { ...own('terminal'), disabled: expect.anything() },
      own('diagnostics'),
      own('notifications'),
      own('pnpm'),
      own('profiles'),
      own('updates'),
      { id: 'platform-agent-market', name: 'tovu-platform-agent-market' },
      own('agent-audit'),
      own('image-tool'),
    ])
  })

  test('stops the terminal only where the Host runs on Linux', () => {
    const { disabled } = compose(temporaryFolder()).row('desktop-terminal') ?? {}
    // The expression is evaluated against a made-up `process`, so one composition can be asked
    // about three platforms. If `disabled` were no expression, the list would come out empty and
    // the test would fail.
    const stoppedOn = (platform: string) =>
      isExpression(disabled) && evaluate({ process: { platform } }, disabled)
    expect(['linux', 'darwin', 'win32'].filter(stoppedOn)).toEqual(['linux'])
  })

  // The Loader ignores any other change without a word.
  test.each(['darwin', 'win32'] as const)(
    'like the launcher, changes only rows that exist, under their own package, on %s',
    (platform) => {
      const { patches, row } = compose(temporaryFolder(), { platform, telemetry: '1' })
      // Patches without an id, such as pure inserts, are passed over. For the rest the row must
      // exist, and where the patch gives a name, the row must carry the same one.
      for (const { id, name } of patches) if (id) expect(row(id), id).toMatchObject(name ? { name } : { id })
    },
  )
})

describe('layers', () => {
  test('repairs the default profile, and lets later layers win', () => {
    // Row `b` is changed in both files and the machine's change wins, while `a` keeps the user's.
    // The last entry shows that a user can switch on again what the desktop has switched off.
    const home = temporaryFolder({
      [USER_PATCH]: '[{id: a, config: user}, {id: b, config: user}, {id: llm-tarnel, disabled: false}]',
      [MACHINE_PATCH]: '[{id: b, config: !!js 1 + 1}]',
    })
    const kept = { custom: 1, dependencies: { notes: '1' } }
    // The list names two desktop packages and just the first of the Web bundles. The repair has to
    // drop the former, put the full Web set in front and keep `notes`.
    const dir = writeProfile(
      home,
      'desktop',
      ['notes', 'tovu-plugin-desktop', '@tarnel-ai/tovu-desktop-app', WEB_BUNDLES[0]],
      kept,
    )
    installBundle(dir, 'notes', '[{insert: [{id: a}, {id: b}]}, {id: ui-trajectory, disabled: false}]')

    const { row, requiresDependencyMigration } = compose(home)
    // The expression comes through as `{ $js: '1 + 1' }` and not as 2, because composing does not
    // evaluate it.
    expect([row('a')?.config, row('b')?.config]).toEqual(['user', { $js: '1 + 1' }])
    expect([row('ui-trajectory')?.disabled, row('llm-tarnel')?.disabled]).toEqual([false, false])
    expect(requiresDependencyMigration).toBe(true)
    // The repair is written back to disk. Keys it does not own, here `custom` and `dependencies`,
    // must survive unchanged.
    expect(JSON.parse(readFileSync(join(dir, 'package.json'), 'utf8'))).toEqual({
      ...kept,
      tovu: { profile: { bundles: [...WEB_BUNDLES, 'notes'], patchReload: 'live' } },
    })
  })

  test('a broken bundle fails the start until it is disabled', () => {
    // The Web bundles are listed as disabled too, yet the last check expects them all to load.
    // Only `broken` may disappear, although the manifest names it twice.
    const state = {
      version: 1,
      profiles: [{ profileName: 'work', disabledBundles: ['broken', ...WEB_BUNDLES] }],
    }
    const home = temporaryFolder({ 'state.json': JSON.stringify(state) })
    installBundle(writeProfile(home, 'work', [...WEB_BUNDLES, 'broken', 'broken']), 'broken', '{}')
    expect(() => compose(home, { profileName: 'work' })).toThrow('top-level YAML array')
    const { profile } = compose(home, { profileName: 'work', statePath: join(home, 'state.json') })
    expect(profile.layers.map((layer) => layer.packageName)).toEqual(WEB_BUNDLES)
  })

  // The message also fixes which check speaks first: the list with `absent` lacks the Web
  // application as well, but is refused for the package that cannot be resolved.
  test.each([
    ['tovu.profile.bundles must be an array of package names', { bundles: 'notes' }],
    ['tovu.profile.patchReload must be "live" or "startup"', { patchReload: 'never' }],
    ['desktop profile is missing @tarnel-ai/tovu-web-app', { bundles: WEB_BUNDLES.slice(0, 1) }],
    ['cannot resolve package "absent"', { bundles: ['absent'] }],
    ['profile bundle "plain" declares no tovu.bundle', { bundles: ['plain'] }],
    ['must use @tarnel-ai/tovu-settings-file in the settings row', { bundles: WEB_BUNDLES.slice(1) }],
  ])('refuses a profile: %s', (message, profile) => {
    const home = temporaryFolder()
    installPackage(writeProfile(home, 'work', [], { tovu: { profile } }), 'plain')
    expect(() => compose(home, { profileName: 'work' })).toThrow(message)
  })

  // A mistyped name must not leave a new folder behind. The manifest's absence surfaces as
  // `ENOENT` before anything is written.
  test('creates no profile but the default one', () => {
    const home = temporaryFolder()
    expect(() => compose(home, { profileName: 'work' })).toThrow('ENOENT')
    expect(existsSync(join(home, 'profiles'))).toBe(false)
  })
})

describe('the machine-wide patch', () => {
  // Empty text holds no YAML document at all, while a comment or `~` parses to null. Both have to
  // count as no patches, or emptying the file would block the start.
  test.each(['', ' \t\n', '# note', '~', '---\n# note\n...'])('may say nothing, as %j', (text) => {
    expect(compose(temporaryFolder({ [MACHINE_PATCH]: text })).ids).toContain('desktop-shell')
  })

  // These look close to the harmless texts above but do say something: `"null"` is a string, and a
  // null document followed by a second one is no longer empty. The other cases parse well and fail
  // on the composed rows, among them a duplicate inside a group.
  test.each([
    ['{}', 'must be a top-level YAML array'],
    ['"null"', 'must be a top-level YAML array'],
    ['null\n---\n[]', 'failed to parse patches'],
    [inserting({ id: 'settings' }), 'duplicate loader entry id "settings" in the composed profile'],
    [
      inserting({ group: true, config: [{ id: 'settings' }, { id: 'x' }, { id: 'x' }] }),
      'duplicate loader entry id "x"',
    ],
    [
      inserting({ id: 'desktop-webserver', name: 'other' }),
      'reserved desktop-webserver row has a conflicting package identity',
    ],
    [
      '[{id: web-runtime, config: {trustedHosts: lab}}]',
      'web-runtime trustedHosts must be an array of strings',
    ],
  ])('is refused and left alone as %j', (text, message) => {
    const home = temporaryFolder({ [MACHINE_PATCH]: text })
    expect(() => compose(home)).toThrow(message)
    // A refused file belongs to the user, so it must still hold exactly what was written.
    expect(readFileSync(join(home, MACHINE_PATCH), 'utf8')).toBe(text)
  })

  test('loses the removed markets and the client plugins that this profile lacks, and nothing else', () => {
    // The second row has no id, and its name carries a subpath that has to be cut off before the
    // package is looked up. The record of skipped entries must then have no `id` key either.
    const missing = [{ id: 'gone', name: '@acme/tovu-client-ui-gone' }, { name: 'tovu-client-ui-gone/panel' }]
    const kept = [
      { id: 'here', name: 'tovu-client-ui-here/panel' },
      { id: 'host', name: 'missing-host-plugin', config: [...missing] },
    ]
    const group = { id: 'group', group: true, config: [missing[1], { name: 'tovumarket' }, { id: 'inner' }] }
    const home = temporaryFolder({
      [MACHINE_PATCH]: inserting({ ...missing[0] }, { id: 'community-market' }, group, ...kept),
    })
    installPackage(join(home, 'profiles/desktop'), 'tovu-client-ui-here')

    const { row, skippedOptionalEntries } = compose(home)
    expect(skippedOptionalEntries).toStrictEqual(missing)
    expect(['gone', 'community-market', 'here', 'host'].map(row)).toEqual([undefined, undefined, ...kept])
    // Filtering goes into the group: the client plugin and the old market are taken out, and the
    // group itself stays with what is left.
    expect(row('group')?.config).toEqual([{ id: 'inner' }])
  })
})

describe('the launcher has the last word', () => {
  test('on the server, the shell, the presets and telemetry', () => {
    const home = temporaryFolder({
      'settings.yaml':
        'tovu-desktop: {mode: extended, port: 43189, networkExposure: lan, windowsMaterial: mica}',
      [MACHINE_PATCH]: `
        - insert: [{id: desktop-webserver, name: tovu-plugin-desktop/webserver, disabled: true, config: {host: 0.0.0.0}}]
        - {id: desktop-shell, disabled: true, config: {mode: advanced, width: 900}}
        - {id: web-runtime, config: {openBrowser: true, trustedHosts: [lab, 192.168.1.5, lab]}}
        - {id: agent-presets, config: {default: ptc, includeShippedRoot: true}}
        - {id: session-telemetry-otel, disabled: false}
        - {id: ui-sidebar, disabled: true}`,
    })
    const lanAddresses = ['192.168.1.5', '10.0.0.7', '10.0.0.7']
    const { row, ...prepared } = compose(home, { lanAddresses, systemPresetRoot: '/presets', telemetry: '0' })

    expect(prepared.lanAddresses).toEqual(['192.168.1.5', '10.0.0.7'])
    expect(row('desktop-webserver')).toMatchObject({
      disabled: false,
      config: { host: '127.0.0.1', port: 43189 },
    })
    expect(row('web-runtime')?.config).toEqual({
      openBrowser: false,
      trustedHosts: ['lab', '192.168.1.5', '10.0.0.7'],
    })
    // The mode from the settings beats the one in the patch, and the `lan` exposure still ends as
    // `loopback`. A key the launcher does not set, here `width`, keeps the user's value.
    expect(row('desktop-shell')).toMatchObject({
      disabled: false,
      config: {
        mode: 'extended',
        port: 43189,
        networkExposure: 'loopback',
        windowsMaterial: 'mica',
        width: 900,
      },
    })
    expect(row('agent-presets')?.config).toEqual({
      default: 'standard',
      roots: [
        { path: '/presets', trust: 'system' },
        { path: join(home, '.agent-presets'), trust: 'user' },
      ],
      includeShippedRoot: false,
      includeUserRoot: false,
    })
    // Telemetry `'0'` outweighs the patch that switches the row on, and the sidebar cannot be
    // switched off by a patch.
    expect([row('session-telemetry-otel')?.disabled, row('ui-sidebar')?.disabled]).toEqual([true, false])
    expect(() => compose(home, { lanAddresses: ['lab'] })).toThrow('LAN address "lab" is not an IPv4 literal')
  })

  test('but replaces the PowerShell sandbox only while the user has it on', () => {
    // The change goes on the second line, indented by two spaces, so that YAML reads it as a key
    // beside `id`.
    const sandbox = (change: string) =>
      compose(temporaryFolder({ [MACHINE_PATCH]: `- id: pwsh-sandbox\n  ${change}` }), {
        platform: 'win32',
      }).row('desktop-windows-pwsh-sandbox')
    // The replacement takes over the user's `config` from the row it stands in for.
    expect(sandbox('config: {cwd: work}')).toMatchObject({
      config: { cwd: 'work' },
      disabled: { $js: expect.any(String) },
    })
    expect(sandbox('disabled: true')).toBeUndefined()
    expect(sandbox(`disabled: !!js process.platform === 'win32' && process.env.HOME`)).toBeUndefined()
  })

  test('and names a malformed settings document before it fails on it', () => {
    const home = temporaryFolder({
      'own.yaml': 'a: [',
      [USER_PATCH]: '[{id: settings, config: {path: own.yaml}}]',
    })
    const named: string[] = []
    expect(() => compose(home, { onSettingsDocumentResolved: (path) => named.push(path) })).toThrow(
      'invalid settings document',
    )
    // The hook must fire before the document is parsed, so that the path is known when parsing
    // throws. The relative path is resolved from the home, although the patch that names it lies
    // in the profile's folder.
    expect(named).toEqual([join(home, 'own.yaml')])
  })
})

describe('the Ferrow bridge', () => {
  // `region` has to reach the final row, while the wrong `tovuHome` is there to be overwritten.
  const bridgeRow = {
    id: FR_ROW_ID,
    name: FR_PACKAGE_NAME,
    config: { region: 'east', tovuHome: 'elsewhere' },
  }
  // An empty file will do, because the bridge checks that it exists and does not read it.
  const PAYLOAD = { 'lib/bundled-connector/pyproject.toml': '' }

  /** The profile's copy, newer than any that is shipped. */
  function homeWithBridge(
    layer = inserting(bridgeRow),
    files: Record<string, string> = PAYLOAD,
    home = temporaryFolder(),
  ) {
    const manifest = { version: '999.0.0', tovu: { bundle: { patch: 'layer.yml' } } }
    installPackage(writeProfile(home, 'desktop'), FR_PACKAGE_NAME, manifest, { 'layer.yml': layer, ...files })
    return home
  }

  test('runs on the opt-in, with its payload as real files, whatever is disabled', () => {
    const state = { version: 1, profiles: [{ profileName: 'desktop', disabledBundles: [FR_PACKAGE_NAME] }] }
    const payload = `profiles/desktop/node_modules/${FR_PACKAGE_NAME}/lib/bundled-connector`
    const root = temporaryFolder({
      'state.json': JSON.stringify(state),
      [`app.asar.unpacked/${payload}/pyproject.toml`]: '',
    })
    // The home itself lies under a folder named `app.asar`, and the payload was put only beside
    // it, in `app.asar.unpacked`. The bridge can therefore start only if it looks for the
    // connector there.
    const home = homeWithBridge(undefined, {}, join(root, 'app.asar'))
    const { row, frEnabled, frFailure } = compose(home, {
      frEnabled: true,
      statePath: join(root, 'state.json'),
    })
    expect([frEnabled, frFailure]).toEqual([true, undefined])
    expect(row(FR_ROW_ID)?.config).toEqual({
      region: 'east',
      tovuHome: home,
      connectorSourceDir: join(root, 'app.asar.unpacked', payload),
    })
  })

  test.each([
    [false, undefined],
    [true, 'conflicting FR configuration was removed'],
  ])('cannot be brought in by a patch (opt-in: %s)', (frEnabled, failure) => {
    // The bridge is named twice, in the manifest and by a row inside a group that uses a subpath
    // of the package. Without the opt-in both vanish silently, and with it the conflict is
    // reported.
    const home = homeWithBridge()
    writeProfile(home, 'desktop', [FR_PACKAGE_NAME])
    writeFiles(home, {
      [USER_PATCH]: inserting({ group: true, config: [{ name: `${FR_PACKAGE_NAME}/inner` }] }),
    })
    const prepared = compose(home, { frEnabled })
    expect([prepared.frEnabled, prepared.frFailure]).toEqual([false, failure])
    // Searching the whole text also covers rows inside groups. The package name and the row id
    // both contain this word.
    expect(JSON.stringify(prepared.patches)).not.toContain('ferrow')
  })

  // The first layer already fails while the profile is loaded, and the others are turned down when
  // the bridge is decided on. Both ways must end in the same kind of result, with a reason and no
  // bridge row.
  test.each([
    ['failed to parse patches', '[', PAYLOAD],
    ['one active canonical plugin entry', inserting({ ...bridgeRow, disabled: true }), PAYLOAD],
    ['one active canonical plugin entry', inserting(bridgeRow, { id: 'extra' }), PAYLOAD],
    ['FR Connector payload is unavailable', inserting(bridgeRow), {}],
  ])('is left out, and the rest starts: %s', (failure, layer, files) => {
    const { frEnabled, frFailure, ids } = compose(homeWithBridge(layer, files), { frEnabled: true })
    expect([frEnabled, frFailure, ids.includes(FR_ROW_ID)]).toEqual([
      false,
      expect.stringContaining(failure),
      false,
    ])
  })
})
