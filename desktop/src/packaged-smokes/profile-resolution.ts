// A profile's plugins, of both module kinds, must get the installation's own modules out of the archive.
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import vettle from '@tarnel-ai/vettle'
import { APPLICATION_ARCHIVE, INSTALLED_PACKAGES_FOLDER } from '../base/application-archive.ts'
import { installProfilePackageResolver } from '../profiles/resolution/module-resolution.ts'
import { check, hasSegment, member, withFixture } from './checks.ts'

/**
 * A lookup that climbs from this folder passes through `profiles`, where the 999.0.0 copy of
 * vettle lies, so a wrong fallback is noticed.
 */
const PROFILE = 'profiles/smoke'
const SYNC_CONSUMER = 'tovu-packaged-sync-consumer'
const STANDARD_CONSUMER = 'tovu-packaged-standard-consumer'
const FEATURE_MARKER = 'profile-wildcard-export'

/**
 * Returns one package as a map from path to content, the form that withFixture takes. The given
 * manifest is spread last and can replace the version 1.0.0, as the 999.0.0 copy does.
 */
function packageFiles(owner: string, name: string, manifest: object, files: Record<string, string>) {
  const all = { 'package.json': JSON.stringify({ name, version: '1.0.0', ...manifest }), ...files }
  const folder = join(owner, INSTALLED_PACKAGES_FOLDER, name)
  return Object.fromEntries(Object.entries(all).map(([file, content]) => [join(folder, file), content]))
}

/**
 * Each consumer maps the wrong condition to a file that throws on load, so a mixed-up choice
 * between import and require fails with its own message. The CommonJS consumer also offers
 * loadStandard, which imports the other one, so a single require leads to both module kinds.
 */
const FIXTURE = {
  [`${PROFILE}/package.json`]: `${JSON.stringify({ name: 'tovu-packaged-smoke-profile', private: true, type: 'module' })}\n`,
  // What an older release left behind. Its version is higher, and it must still never be chosen.
  ...packageFiles(
    'profiles',
    '@tarnel-ai/vettle',
    { version: '999.0.0', type: 'commonjs', main: 'index.js' },
    { 'index.js': 'module.exports = { stale: true }' },
  ),
  ...packageFiles(
    PROFILE,
    SYNC_CONSUMER,
    {
      type: 'commonjs',
      exports: {
        '.': { import: './wrong.mjs', require: './index.js' },
        './features/*': './features/*.js',
        './package.json': './package.json',
      },
    },
    {
      'wrong.mjs': 'throw new Error("require selected the import condition")',
      'features/shape.js': `module.exports = '${FEATURE_MARKER}'`,
      'index.js': `module.exports = {
        vettle: require('@tarnel-ai/vettle'),
        vettleManifest: require('@tarnel-ai/vettle/package.json'),
        yamlUtil: require('yaml/util'),
        page: require.resolve('@tarnel-ai/tovu-web-frontend/dist/index.html'),
        loadStandard: () => import('${STANDARD_CONSUMER}'),
      }`,
    },
  ),
  ...packageFiles(
    PROFILE,
    STANDARD_CONSUMER,
    { type: 'module', exports: { '.': { import: './index.js', require: './wrong.cjs' } } },
    {
      'wrong.cjs': 'throw new Error("import selected the require condition")',
      'index.js': `import schema from '@tarnel-ai/vettle'
        import { parse } from 'yaml'
        export { schema }
        export const { value } = parse('value: 7')`,
    },
  ),
}

export function checkProfileResolution(installAnchor: string): Promise<void> {
  return withFixture('tovu-packaged-profile-resolver-', FIXTURE, async (root) => {
    const profileUrl = pathToFileURL(join(root, PROFILE, 'package.json')).href
    // The resolver must be in place before the first lookup from the profile, since the consumers
    // load the installation's packages as they start.
    const release = installProfilePackageResolver(profileUrl)
    try {
      await checkConsumers(createRequire(profileUrl), createRequire(installAnchor))
    } finally {
      // Runs after a failed check too, and before withFixture removes the folder, so the resolver
      // does not outlast its profile.
      release()
    }
  })
}

/**
 * Loads the CommonJS consumer, compares what it got with what the installation gets, and then
 * follows loadStandard into the ES module consumer. Reading through `member` turns a missing
 * export into undefined, so it ends in a named failure and not in a TypeError.
 */
async function checkConsumers(fromProfile: NodeJS.Require, fromInstallation: NodeJS.Require): Promise<void> {
  const consumer: unknown = fromProfile(SYNC_CONSUMER)
  const exported = (name: string) => member(consumer, name)

  check(typeof exported('vettle') === 'function', 'did not preserve callable CommonJS exports')
  // Strict equality asks for the same module instance. A second copy would fail even at the same
  // version.
  check(
    exported('vettle') === fromInstallation('@tarnel-ai/vettle'),
    "did not preserve the installation's CommonJS identity",
  )
  check(
    member(exported('vettleManifest'), 'name') === '@tarnel-ai/vettle',
    'did not resolve package.json exports',
  )
  check(
    typeof member(exported('yamlUtil'), 'createNode') === 'function',
    'did not resolve an exact conditional subpath',
  )
  // This path was only resolved, never opened. It must have the archive as a whole segment and end
  // with the platform's own separators.
  const page = exported('page')
  check(
    typeof page === 'string' &&
      hasSegment(page, APPLICATION_ARCHIVE) &&
      page.endsWith(join('dist', 'index.html')),
    `did not resolve a wildcard export inside the application archive: ${page}`,
  )
  check(
    fromProfile(`${SYNC_CONSUMER}/features/shape`) === FEATURE_MARKER,
    'did not preserve a Profile CommonJS wildcard export',
  )
  check(
    member(fromProfile(`${SYNC_CONSUMER}/package.json`), 'name') === SYNC_CONSUMER,
    'did not preserve a Profile manifest export',
  )

  const loadStandard = exported('loadStandard')
  check(typeof loadStandard === 'function', 'found that the CommonJS fixture omitted its ES module branch')
  const standard: unknown = await loadStandard()
  // Compared with the vettle that this module imports itself, because the earlier comparison
  // covers only require.
  check(member(standard, 'schema') === vettle, "did not preserve the installation's ES module identity")
  // The consumer parses 'value: 7' with its own import of yaml, so a 7 here shows that this import
  // worked as well.
  check(member(standard, 'value') === 7, 'did not select the import condition through the Profile graph')
}
