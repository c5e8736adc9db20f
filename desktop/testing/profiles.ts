import { join } from 'node:path'
import { writeFiles } from './files.ts'

export const WEB_BUNDLES = ['@tarnel-ai/tovu-base', '@tarnel-ai/tovu-web-app']

/** Writes a profile's manifest, and returns the profile's folder. */
export function writeProfile(
  home: string,
  name: string,
  bundles: unknown = WEB_BUNDLES,
  more: object = {},
): string {
  const dir = join(home, 'profiles', name)
  writeFiles(dir, { 'package.json': JSON.stringify({ tovu: { profile: { bundles } }, ...more }) })
  return dir
}

/** Puts a package into the `node_modules` of a folder, and returns the package's own folder. */
export function installPackage(
  folder: string,
  name: string,
  manifest: object = {},
  files: Record<string, string> = {},
): string {
  const dir = join(folder, 'node_modules', name)
  writeFiles(dir, { 'package.json': JSON.stringify({ name, version: '1.0.0', ...manifest }), ...files })
  return dir
}

/** Installs a bundle whose layer is the given patch file. */
export function installBundle(
  profileDir: string,
  name: string,
  patch: string,
  files: Record<string, string> = {},
): string {
  return installPackage(
    profileDir,
    name,
    { tovu: { bundle: { patch: 'layer.yml' } } },
    { 'layer.yml': patch, ...files },
  )
}
