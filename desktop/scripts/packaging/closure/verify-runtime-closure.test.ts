/*
 * Runs the walk over first-party runtime dependencies against small package trees in temporary
 * folders, and finally against this package itself. The install helper writes each tree and hands
 * back its folder, the path of the root manifest and a call that starts the walk with the real
 * loader, so resolution happens on disk. The last test starts the verifier as a separate process,
 * and its result therefore depends on what the checkout has installed.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { dependencyClosure, loadInstalledPackage, resolveRuntimePackageRoot } from './installed-packages.ts'
import { verifyRuntimeClosure } from './verify-runtime-closure.ts'

const [A, B, C, D] = ['@tarnel-ai/a', '@tarnel-ai/b', '@tarnel-ai/c', '@tarnel-ai/d'] as const
const PEER = '@tarnel-ai/peer'
const on = (...names: string[]) => Object.fromEntries(names.map((name) => [name, '*']))

/** The packages hide their manifests, as many real ones do. */
function install(rootDependencies: string[], packages: Record<string, object>) {
  const root = { name: 'root', dependencies: on(...rootDependencies) }
  // Since exports names a single entry, Node refuses to resolve a package's package.json by name,
  // and the loader has to find the manifest another way.
  const files = Object.entries(packages).flatMap(([name, manifest]) => [
    [`node_modules/${name}/package.json`, JSON.stringify({ name, exports: './lib/index.js', ...manifest })],
    [`node_modules/${name}/lib/index.js`, ''],
  ])
  const folder = temporaryFolder({ 'package.json': JSON.stringify(root), ...Object.fromEntries(files) })
  const path = join(folder, 'package.json')
  return { folder, path, verify: () => verifyRuntimeClosure(root, loadInstalledPackage, path) }
}

test('names the chain to each required peer that the root does not declare', async () => {
  const packages = {
    [A]: {
      dependencies: on(B),
      peerDependencies: on('outside', 'spare'),
      peerDependenciesMeta: { spare: { optional: true } },
    },
    [B]: { peerDependencies: on(PEER, 'deep-outside') },
    [PEER]: {},
  }
  // A is a direct dependency, so even its third-party peer counts. B is reached through A, so only
  // its first-party peer does, and deep-outside is passed over. The count is A and B: a missing
  // peer is reported but not walked.
  expect(await install([A], packages).verify()).toEqual({
    failures: [`root -> ${A} -> outside`, `root -> ${A} -> ${B} -> ${PEER}`],
    packageCount: 2,
  })
  // The count rises only to 3, because outside lacks the first-party prefix.
  expect(await install([A, PEER, 'outside'], packages).verify()).toEqual({ failures: [], packageCount: 3 })
})

test('an optional package may be absent until another one requires it', async () => {
  const optional = { optionalDependencies: on(PEER) }
  // PEER is counted although it is not installed.
  expect(await install([A], { [A]: optional }).verify()).toEqual({ failures: [], packageCount: 2 })

  // PEER is first tried for A, found absent and skipped. C comes later in the queue and requires
  // it, so PEER is loaded again, now without leave to be absent.
  const requiredLater = { [A]: optional, [B]: { dependencies: on(C) }, [C]: { dependencies: on(PEER) } }
  await expect(install([A, B], requiredLater).verify()).rejects.toMatchObject({
    code: 'ERR_MODULE_NOT_FOUND',
  })
})

test('a chain ends where an optional package is required back by its own dependency', async () => {
  const packages = {
    [A]: { optionalDependencies: on(B) },
    [B]: { dependencies: on(C) },
    [C]: { dependencies: on(B, D) },
    [D]: { peerDependencies: on(PEER) },
  }
  // C's requirement replaces the optional edge from A, so B's parent becomes C. The chain stops
  // when it meets C again, and A drops out of it.
  const { failures } = await install([A], packages).verify()
  expect(failures).toEqual([expect.stringContaining(`${B} -> ${C} -> ${D} -> ${PEER}`)])
})

test('the closure names the packages of other platforms, and no development tool', () => {
  const { folder, path } = install(['native'], {
    native: {
      optionalDependencies: on('native-darwin'),
      dependencies: on('loop'),
      devDependencies: on('tool'),
    },
    loop: { dependencies: on('native') },
  })
  // native-darwin is listed without being installed, and loop's way back to native adds no second
  // entry.
  expect([...dependencyClosure(path)]).toEqual(['native', 'loop', 'native-darwin'])
  expect(resolveRuntimePackageRoot('loop', path)).toBe(join(folder, 'node_modules/loop'))
  expect(() => resolveRuntimePackageRoot('tool', path)).toThrow('cannot locate package root for tool')
})

test("this package's own runtime is closed", () => {
  const command = join(import.meta.dirname, 'verify-runtime-closure.ts')
  // Two digits are the least that match, so a walk that finds fewer than ten packages fails too.
  expect(execFileSync(process.execPath, [command], { encoding: 'utf8' })).toMatch(
    /^verify-runtime-closure: [1-9]\d+ first-party nodes form a closed reachable runtime graph\.\n$/,
  )
})
