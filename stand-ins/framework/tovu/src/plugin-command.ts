import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { readProfileManifest, writeProfileManifest } from '@tarnel-ai/tovu-app-boot'
import { bundlePatchOf, bundlesOf, NAME } from './profile.ts'

/** Runs pnpm in the profile, then lists the bundles that it installed and drops those that it removed. */
export async function runPluginCommand(dir: string, args: readonly string[]): Promise<number> {
  const before = Object.keys(readProfileManifest(NAME, dir).dependencies ?? {})
  const status = await runPnpm(dir, args.map(fromWorkingFolder))
  if (status !== 0) return status

  const manifest = readProfileManifest(NAME, dir)
  const after = Object.keys(manifest.dependencies ?? {})
  const kept = bundlesOf(dir).filter((name) => after.includes(name) || !before.includes(name))
  const added = after.filter((name) => !kept.includes(name) && bundlePatchOf(join(dir, 'node_modules', name)))
  const profile = { ...manifest.tovu?.profile, bundles: [...kept, ...added] }
  writeProfileManifest(dir, { ...manifest, tovu: { ...manifest.tovu, profile } })
  return 0
}

/** The user means a relative path from where they stand, but pnpm runs in the profile. */
function fromWorkingFolder(argument: string): string {
  const [, protocol = '', path] = /^(file:|link:)?(\.\.?(?:[\\/].*)?)$/.exec(argument) ?? []
  return path ? protocol + resolve(path) : argument
}

async function runPnpm(cwd: string, args: readonly string[]): Promise<number> {
  // On Windows pnpm is a batch file, which only the command processor can start.
  const child =
    process.platform === 'win32'
      ? spawn(['pnpm', ...args.map(quoteForCmd)].join(' '), {
          cwd,
          stdio: 'inherit',
          shell: true,
          windowsHide: true,
        })
      : spawn('pnpm', args, { cwd, stdio: 'inherit' })
  await once(child, 'exit')
  return child.exitCode ?? 1
}

function quoteForCmd(argument: string): string {
  if (/["%\r\n]/.test(argument)) throw new Error(`cannot pass ${JSON.stringify(argument)} to pnpm`)
  return `"${argument.replace(/\\+$/, '$&$&')}"`
}
