import { createHash } from 'node:crypto'
import { diskImage, windowsInstaller } from './installers.ts'
import { type LocalService, startLocalService } from './local-service.ts'

const PREFIX = 'releases/desktop'

export interface ReleaseStorage extends LocalService {
  /** Points the application at this storage. */
  readonly environment: { readonly DESKTOP_RELEASE_BASE: string; readonly DESKTOP_RELEASE_PREFIX: string }
  /** Stores the version's installers and makes it the latest. `manifest` overrides members of its manifest. */
  publish(version: string, manifest?: Record<string, unknown>): { win32: Buffer; darwin: Buffer }
}

/** An object store that is read anonymously. It is empty until a version is published. */
export async function startReleaseStorage(): Promise<ReleaseStorage> {
  const objects = new Map<string, string | Buffer>()
  const service = await startLocalService(({ method, path }) => {
    const body = objects.get(path)
    return method === 'GET' && body ? { body } : undefined
  })
  return {
    ...service,
    environment: { DESKTOP_RELEASE_BASE: service.origin, DESKTOP_RELEASE_PREFIX: PREFIX },
    publish(version, manifest) {
      const [win32, darwin] = [windowsInstaller(version), diskImage(version)]
      const sha256: Record<string, string> = {}
      const files = { 'CalvexAgent-x64-Setup.exe': win32, 'CalvexAgent-arm64.dmg': darwin }
      for (const [name, bytes] of Object.entries(files)) {
        objects.set(`/${PREFIX}/${version}/${name}`, bytes)
        sha256[name] = createHash('sha256').update(bytes).digest('hex')
      }
      const channel = version.includes('-beta.') ? 'beta' : 'stable'
      objects.set(`/${PREFIX}/latest/release.json`, JSON.stringify({ version, channel, sha256, ...manifest }))
      return { win32, darwin }
    },
  }
}
