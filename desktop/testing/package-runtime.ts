import { execFile } from 'node:child_process'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { PNPM_POLICY } from '../src/profiles/packages/policy.ts'
import { packagedDependencyPath } from '../src/profiles/resolution/packaged-runtime-path.ts'
import { temporaryFolder } from './files.ts'

/** The launcher's facts for package-manager runs: the real pnpm and framework command, on this Node. */
export function packageRuntime(files: Record<string, string> = {}) {
  const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const homeDir = temporaryFolder({
    'profiles/work/package.json': '{"tovu":{"profile":{"bundles":[]}}}',
    'cleaner.mjs': '',
    'bootstrap.mjs': `await (await import('${import.meta.resolve('../src/launcher/desktop-cli.ts')}')).runDesktopTovuCli()`,
    'bin/pnpm': `#!/bin/sh\nexec "$NODE" "${pnpmBinPath}" ${PNPM_POLICY.join(' ')} "$@"\n`,
    ...files,
  })
  chmodSync(join(homeDir, 'bin/pnpm'), 0o700)
  return {
    homeDir,
    profileName: 'work',
    profileDir: join(homeDir, 'profiles/work'),
    appExecutable: process.execPath,
    nodeShimPath: process.execPath,
    nodeBinDir: dirname(process.execPath),
    pnpmBinPath,
    pnpmBinDir: join(homeDir, 'bin'),
    clearEnvironmentPath: join(homeDir, 'cleaner.mjs'),
    tovuBootstrapPath: join(homeDir, 'bootstrap.mjs'),
    platformVersion: '43.0.0',
  }
}

/** Runs the real pnpm in the profile, as the user's own terminal does. */
export function runPnpm(
  { pnpmBinPath, profileDir }: ReturnType<typeof packageRuntime>,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
) {
  return promisify(execFile)(process.execPath, [pnpmBinPath, ...args], {
    cwd: profileDir,
    env: { ...process.env, CI: 'true', ...env },
  })
}

/** Makes the installed packages those of a profile that was moved here from another computer. */
export function pretendMove({ profileDir }: ReturnType<typeof packageRuntime>, more: object = {}): void {
  const record = join(profileDir, 'node_modules/.modules.yaml')
  const elsewhere = {
    storeDir: '/home/other/pnpm/store/v10',
    virtualStoreDir: '/home/other/profiles/work/node_modules/.pnpm',
    ...more,
  }
  writeFileSync(record, JSON.stringify({ ...JSON.parse(readFileSync(record, 'utf8')), ...elsewhere }))
}
