import { execFile } from 'node:child_process'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { extractFile } from '@electron/asar'
import { writeDistribution } from 'stand-in-shell/distribution'
import { expect, test } from 'vitest'
import manifest from '../desktop/package.json' with { type: 'json' }
import { PACKAGE_ROOT } from '../desktop/scripts/package-root.ts'
import { replaceFile } from '../desktop/src/base/state-file.ts'
import { temporaryFolder } from '../desktop/testing/files.ts'
import { requireProgram } from '../desktop/testing/programs.ts'
import { Machine, WEB_CLIENT } from './machine.ts'

// The tests run on a finished build, and another one would change `lib` under the other tests.
const PACKAGE_WITHOUT_BUILDING = manifest.scripts['package:dir'].replace(/^.*npm run build && /, '')

test.runIf(process.platform === 'linux')(
  'the application is packaged through every gate, and starts healthy from its archive',
  { timeout: 600_000 },
  async (context) => {
    requireProgram('g++', context)
    const folder = temporaryFolder()
    const distribution = join(folder, 'distribution')
    writeDistribution(distribution)

    // The packager's hooks are the gates and the smokes: any of them fails this command.
    const { stdout } = await promisify(execFile)('sh', ['-c', PACKAGE_WITHOUT_BUILDING], {
      cwd: PACKAGE_ROOT,
      env: { ...process.env, ELECTRON_OVERRIDE_DIST_PATH: distribution, TOVU_PACKAGER_OUTPUT_DIR: folder },
    }).catch((failure: Error & { stdout: string }) => expect.fail(`${failure.message}\n${failure.stdout}`))

    const application = join(
      folder,
      process.arch === 'x64' ? 'linux-unpacked' : `linux-${process.arch}-unpacked`,
    )
    const resources = join(application, 'resources')
    expect(stdout).toMatch(/selective unpacked inventory.*node_modules\/fs-ext=/)
    // Only the smokes have run the executable so far, and the stand-in extracts the archive on its first run.
    expect(existsSync(join(application, 'stand-in', 'extracted'))).toBe(true)
    const pnpm = extractFile(join(resources, 'app.asar'), 'node_modules/pnpm/dist/pnpm.mjs')
    expect(pnpm.includes('Number(pnpmConfig.minimumReleaseAge)'), 'pnpm is shipped with its patch').toBe(true)
    // The packager's own rules would drop the packages that pnpm bundles, and with them its file cloning.
    const cloning = 'node_modules/pnpm/dist/node_modules/@reflink'
    expect(extractFile(join(resources, 'app.asar'), `${cloning}/reflink/package.json`)).not.toHaveLength(0)
    expect(readdirSync(join(resources, 'app.asar.unpacked', cloning))).toContain('reflink-darwin-arm64')

    const environmentFile = join(resources, '.env.prod')
    // Replaced, not appended to: in CI the packager makes it a hard link to the checkout's own file.
    replaceFile(
      environmentFile,
      `${readFileSync(environmentFile)}\nDESKTOP_RELEASE_PREFIX=from-the-package\n`,
    )
    const machine = new Machine(context, {
      executable: join(application, manifest.name),
      env: { TOVU_DESKTOP_ENV: undefined },
    })
    const shell = await machine.start()

    expect(await shell.window(WEB_CLIENT)).toMatchObject({ visible: true })
    expect(machine.host()).toMatchObject({
      command: expect.stringContaining('/app.asar/lib/host-process-entry.js'),
      env: { DESKTOP_RELEASE_PREFIX: 'from-the-package' },
    })
    shell.process.kill('SIGTERM')
    expect(await shell.exited).toMatchObject({ code: 0 })
  },
)
