// A package registry on loopback that holds what a test describes, enough for pnpm to install from.
import { execFileSync } from 'node:child_process'
import { hash } from 'node:crypto'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { temporaryFolder, writeFiles } from './files.ts'
import { serve } from './http.ts'

/** One version of a package. */
export interface PublishedPackage {
  /** Its `package.json`, which may hold anything else too, such as install scripts. */
  readonly manifest: { readonly name: string; readonly version: string; readonly [field: string]: unknown }
  readonly files?: Record<string, string>
  /** By default long ago. */
  readonly published?: string
  /** Lets downloads stop halfway, with the connection left open or cut. A test may change it at any time. */
  download?: 'hangs' | 'breaks off'
}

/** The `origin` is the address to give pnpm. Closing the `server` takes the machine offline. */
export function packageRegistry(packages: readonly PublishedPackage[]) {
  const releases = packages.map((source) => {
    const { name, version } = source.manifest
    // Where every registry has it. Lockfiles would name any other place.
    const path = `/${name}/-/${name.split('/').at(-1)}-${version}.tgz`
    return { source, path, archive: pack(source) }
  })
  return serve((request, response) => {
    const path = decodeURIComponent(request.url ?? '')
    const wanted = releases.find((release) => release.path === path)
    if (wanted) return sendArchive(response, wanted.archive, wanted.source.download)
    const versions = releases.filter(({ source }) => path === `/${source.manifest.name}`)
    response.statusCode = versions.length > 0 ? 200 : 404
    response.end(JSON.stringify(describe(versions, `http://${request.headers.host}`)))
  })
}

interface Release {
  readonly source: PublishedPackage
  readonly path: string
  readonly archive: Buffer
}

function describe(releases: readonly Release[], origin: string) {
  const byVersion = (value: (release: Release) => unknown) =>
    Object.fromEntries(releases.map((release) => [release.source.manifest.version, value(release)]))
  const latest = releases.at(-1)?.source.manifest
  return {
    name: latest?.name,
    'dist-tags': { latest: latest?.version },
    versions: byVersion(({ source, path, archive }) => {
      const dist = { tarball: origin + path, integrity: `sha512-${hash('sha512', archive, 'base64')}` }
      return { ...source.manifest, dist }
    }),
    time: byVersion(({ source }) => source.published ?? '2020-01-01T00:00:00.000Z'),
  }
}

function sendArchive(response: ServerResponse, archive: Buffer, trouble: PublishedPackage['download']): void {
  if (!trouble) return void response.end(archive)
  response.setHeader('Content-Length', archive.length)
  response.write(archive.subarray(0, archive.length / 2), () => {
    if (trouble === 'breaks off') response.destroy()
  })
}

function pack({ manifest, files }: PublishedPackage): Buffer {
  const folder = temporaryFolder({ 'package/package.json': JSON.stringify(manifest) })
  writeFiles(join(folder, 'package'), files ?? {})
  return execFileSync('tar', ['-czf', '-', 'package'], { cwd: folder })
}
