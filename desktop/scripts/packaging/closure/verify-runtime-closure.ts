// Only this package's own dependencies are installed into the application, so a peer that a framework
// package requires is there only if this package declares it.
import { DESKTOP_PACKAGE_NAME } from '../../../src/base/identity.ts'
import { isRecord } from '../../../src/contracts/records.ts'
import { runCommand } from '../../command.ts'
import {
  DESKTOP_MANIFEST_PATH,
  type InstalledPackage,
  isNotInstalled,
  loadInstalledPackage,
  type Manifest,
  namesIn,
  readManifest,
} from './installed-packages.ts'

/**
 * Only names with this prefix are walked and counted. Others matter just as peers of a direct
 * dependency.
 */
export const FIRST_PARTY_PREFIX = '@tarnel-ai/'

export type PackageLoader = (name: string, owner: string) => InstalledPackage | Promise<InstalledPackage>

export interface RuntimeClosure {
  /** For each missing peer, the chain from the root that asks for it. */
  readonly failures: string[]
  /**
   * Counts each name once, including optional packages that turned out not to be installed.
   */
  readonly packageCount: number
}

/** How a package was reached. */
interface Edge {
  /**
   * Absent for the root's own dependencies, which is where a chain normally ends.
   */
  readonly parent?: string
  /** The manifest from which it is resolved. */
  readonly owner: string
  readonly optional: boolean
}

const isFirstParty = (name: string) => name.startsWith(FIRST_PARTY_PREFIX)

export async function verifyRuntimeClosure(
  manifest: Manifest,
  loadPackage: PackageLoader,
  rootManifestPath: string,
): Promise<RuntimeClosure> {
  const declared = namesIn(manifest.dependencies)
  const rootName = typeof manifest.name === 'string' ? manifest.name : rootManifestPath
  const edges = new Map<string, Edge>()
  // Names tried through an optional edge and found absent. A later required edge takes them out
  // and queues them again.
  const skipped = new Set<string>()
  const queue: string[] = []
  const failures: string[] = []

  const reach = (block: unknown, edge: Edge): void => {
    for (const name of namesIn(block).filter(isFirstParty)) {
      const known = edges.get(name)
      // The first edge to a name stays, except that a required one replaces an optional one.
      if (known && (!known.optional || edge.optional)) continue
      edges.set(name, edge)
      // A name that was loaded needs no second turn. One still waiting is loaded under the new
      // edge, since the edge is read only when its turn comes.
      if (!known || skipped.delete(name)) queue.push(name)
    }
  }

  reach(manifest.dependencies, { owner: rootManifestPath, optional: false })
  // The loop also visits names pushed while it runs, so it ends once no package adds a new one.
  for (const name of queue) {
    const edge = edges.get(name)
    const installed = edge && (await loadUnlessOptional(loadPackage, name, edge))
    if (!installed) {
      skipped.add(name)
      continue
    }
    for (const peer of requiredPeers(installed.manifest)) {
      // First-party peers count at any depth, third-party ones only where the root depends on the
      // package directly.
      if (declared.includes(peer) || (edge.parent !== undefined && !isFirstParty(peer))) continue
      failures.push([rootName, ...chainTo(name, edges), peer].join(' -> '))
    }
    // Dependencies are resolved from the package that names them, not from the root.
    const from = { parent: name, owner: installed.path }
    reach(installed.manifest.dependencies, { ...from, optional: false })
    reach(installed.manifest.optionalDependencies, { ...from, optional: true })
  }
  return { failures, packageCount: edges.size }
}

async function loadUnlessOptional(load: PackageLoader, name: string, { owner, optional }: Edge) {
  try {
    return await load(name, owner)
  } catch (cause) {
    // Other load errors stop the walk even on an optional edge.
    if (optional && isNotInstalled(cause)) return undefined
    throw cause
  }
}

function requiredPeers({ peerDependencies, peerDependenciesMeta }: Manifest): string[] {
  return namesIn(peerDependencies).filter((peer) => {
    const meta = isRecord(peerDependenciesMeta) ? peerDependenciesMeta[peer] : undefined
    // Only a literal true makes a peer optional; missing or malformed metadata leaves it required.
    return !(isRecord(meta) && meta.optional === true)
  })
}

function chainTo(name: string, edges: ReadonlyMap<string, Edge>): string[] {
  // A set, since an optional package that its own dependency requires back becomes its own ancestor.
  const chain = new Set([name])
  // Each link adds its parent to the set being looped over. A direct dependency adds itself again,
  // which changes nothing and ends the loop.
  for (const link of chain) chain.add(edges.get(link)?.parent ?? link)
  return [...chain].reverse()
}

async function main(): Promise<void> {
  const root = readManifest(DESKTOP_MANIFEST_PATH)
  const { failures, packageCount } = await verifyRuntimeClosure(
    root,
    loadInstalledPackage,
    DESKTOP_MANIFEST_PATH,
  )
  if (failures.length > 0) {
    const heading = `verify-runtime-closure: required first-party peers are missing from ${DESKTOP_PACKAGE_NAME} dependencies:`
    throw new Error([heading, ...failures].join('\n  '))
  }
  console.log(
    `verify-runtime-closure: ${packageCount} first-party nodes form a closed reachable runtime graph.`,
  )
}

// Importing the module, as its test does, starts no check.
if (import.meta.main) await runCommand(main)
