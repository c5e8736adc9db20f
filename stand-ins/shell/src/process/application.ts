/*
 * Works out which application to run and what it calls itself. The path comes from the resources
 * or the command line, is made readable if it leads into an archive, and then yields a root
 * folder. The manifest in that root supplies the remaining fields, with defaults where it has
 * none.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { readablePath } from './archive.cjs'

export interface Application {
  /** The folder of its manifest, or of its main script when it has none. */
  root: string
  main: string
  name: string
  version: string
  packaged: boolean
}

/** The application among the executable's resources, else the script or folder on the command line. */
export function locateApplication(resources: string, args: readonly string[]): Application {
  const bundled = ['app.asar', 'app'].map((name) => join(resources, name)).find((path) => existsSync(path))
  // Options before the application are skipped: `--x main.js` gives `main.js`.
  const named = bundled ?? args.find((argument) => !argument.startsWith('-'))
  if (!named) throw new Error('Usage: shell <main script> [arguments]')
  const path = readablePath(resolve(named))
  if (!existsSync(path)) throw new Error(`Unable to find an application at ${path}`)

  const isFolder = bundled !== undefined || statSync(path).isDirectory()
  // A script belongs to the closest folder above it with a manifest. With `/a/package.json`,
  // `/a/b/main.js` gets root `/a`, yet it stays the main script whatever the manifest's `main`
  // says.
  const root = isFolder ? path : (nearestPackage(dirname(path)) ?? dirname(path))
  const field = manifestReader(join(root, 'package.json'))
  return {
    root,
    main: isFolder ? join(root, field('main') ?? 'index.js') : path,
    name: field('productName') ?? field('name') ?? 'Electron',
    version: field('version') ?? process.versions.electron,
    packaged: bundled !== undefined,
  }
}

function nearestPackage(folder: string): string | undefined {
  if (existsSync(join(folder, 'package.json'))) return folder
  // The file system's root is its own parent, which ends the climb.
  return dirname(folder) === folder ? undefined : nearestPackage(dirname(folder))
}

function manifestReader(path: string): (name: string) => string | undefined {
  const manifest: Record<string, unknown> = existsSync(path) ? JSON.parse(readFileSync(path, 'utf8')) : {}
  // A field that is not a string counts as missing, so the defaults apply.
  return (name) => (typeof manifest[name] === 'string' ? manifest[name] : undefined)
}
