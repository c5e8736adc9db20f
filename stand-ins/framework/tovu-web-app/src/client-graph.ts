import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'

export interface ClientPackage {
  id: string
  /** The path of its bundle. */
  file: string
}

interface Manifest {
  exports?: { './client'?: string | { default?: string } }
  tovu?: { client?: { platform?: string; inject?: string[] } }
}

const BARE_PACKAGE_NAME = /^(@[^/]+\/)?[^/.:][^/:]*$/

function findManifest(name: string, anchors: readonly string[]): string | undefined {
  for (const anchor of anchors) {
    try {
      return createRequire(anchor).resolve(`${name}/package.json`)
    } catch {
      // Not installed there, or a package that keeps its manifest to itself and so has no page half.
    }
  }
  return undefined
}

/** The page halves of the named plugins, each after the packages that its manifest injects. */
export function clientGraph(pluginNames: readonly string[], anchors: readonly string[]): ClientPackage[] {
  const graph: ClientPackage[] = []
  const seen = new Set<string>()
  const visit = (id: string): void => {
    if (seen.has(id) || !BARE_PACKAGE_NAME.test(id)) return
    seen.add(id)
    const manifestPath = findManifest(id, anchors)
    if (!manifestPath) return
    const { exports, tovu }: Manifest = JSON.parse(readFileSync(manifestPath, 'utf8'))
    if (tovu?.client?.platform !== 'web') return
    for (const injected of tovu.client.inject ?? []) visit(injected)
    const target = exports?.['./client']
    const file = typeof target === 'string' ? target : target?.default
    if (file) graph.push({ id, file: join(dirname(manifestPath), file) })
  }
  for (const name of pluginNames) visit(name)
  return graph
}
