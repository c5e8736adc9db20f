// Boots a real Loader generation of three rows on substitutes alone: no window, no listening server. It proves
// where plugins are resolved from, what they inherit, and what the shell asks of the native runtime.
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Context } from '@tarnel-ai/korvel'
import { boot } from '@tarnel-ai/tovu-app-boot'
import {
  createLaunchEnvironmentSnapshot,
  LAUNCH_ENVIRONMENT_KEY,
  type LaunchEnvironmentSnapshot,
} from '@tarnel-ai/tovu-launch-environment'
import { DESKTOP_PACKAGE_NAME } from '../../src/base/identity.ts'
import { attempt } from '../../src/contracts/attempt.ts'
import { type DesktopShellSpec, desktopFixedShellMode } from '../../src/contracts/runtime.ts'
import { createDesktopBrowserAccess } from '../../src/host/web/browser-access.ts'
import type { PreparedDesktopProfile } from '../../src/profile.ts'
import { runCommand } from '../command.ts'
import { packageVersion } from '../packaging/closure/installed-packages.ts'
import { installLinkedPlugin, LINKED_PLUGIN } from './boot/linked-plugin.ts'
import {
  doNothing,
  enterHome,
  fixedToken,
  INERT_LAN_HTTPS,
  provideSubstitutes,
  resolveAtOnce,
  ScheduledShell,
} from './boot/substitutes.ts'
import { check, checkUrl } from './check.ts'
import { RUNNER_ENVIRONMENT_NAMES, suspendVariables } from './environment.ts'
import { type Installation, withInstallation } from './installation.ts'
import { releasing, withTemporaryFolder } from './scratch.ts'

const BOOT_NAME = 'tovu-plugin-desktop-loader-smoke'
const TOKEN = fixedToken(7)
const WEB_ROOT = 'http://127.0.0.1:43120/'

const SHELL_ROW = { id: 'desktop-shell', name: DESKTOP_PACKAGE_NAME }
const MARKET_ROW = { id: 'community-market', name: 'tovu-community-market' }
const THIRD_PARTY_ROW = { id: 'third-party-smoke', name: LINKED_PLUGIN }

function substitutes(launchEnvironment: LaunchEnvironmentSnapshot, shell: ScheduledShell, version: string) {
  return {
    [LAUNCH_ENVIRONMENT_KEY]: launchEnvironment,
    desktopBrowserAccess: createDesktopBrowserAccess(false, TOKEN),
    desktopLanHttps: INERT_LAN_HTTPS,
    desktopRuntime: {
      platform: 'darwin',
      updates: { currentVersion: version },
      schedule: shell.schedule,
      mountScheduled: async () => shell.spec,
      show: doNothing,
      prepareToQuit: doNothing,
      requestRestart: resolveAtOnce,
    },
    webServer: { host: '127.0.0.1', port: 43120, register: () => doNothing },
    connection: {
      authenticatedUrl: (base: string) => new URL(`/?token=${TOKEN}`, base).href,
      requestRejection: doNothing,
    },
    webRuntime: {},
    appExit: doNothing,
    settings: {
      describe: () => [],
      register: () => ({
        // The row's own default decides the mode, never this.
        get: () => ({ mode: 'compatibility' }),
        watch: () => doNothing,
        update: resolveAtOnce,
        replace: resolveAtOnce,
      }),
    },
  }
}

function checkManifestResolution({ manifestPath }: Installation, profileDir: string): void {
  const resolvesFrom = (anchor: string) => {
    const { resolve } = createRequire(pathToFileURL(join(profileDir, anchor)))
    return attempt(() => resolve(`${DESKTOP_PACKAGE_NAME}/package.json`)) === manifestPath
  }
  check(resolvesFrom('package.json'), 'desktop package manifest did not resolve from the installed launcher')
  check(resolvesFrom('/'), 'desktop package manifest did not resolve from the profile directory')
}

function checkRows({ loader }: Context): void {
  const isLoaded = (row: typeof SHELL_ROW) =>
    attempt(() => loader.resolve(`include:${row.id}`))?.options.name === row.name
  check(isLoaded(SHELL_ROW), 'launcher-owned desktop plugin did not activate through its bare package name')
  check(isLoaded(THIRD_PARTY_ROW), 'profile-local third-party plugin did not activate')
  check(isLoaded(MARKET_ROW), 'community market Host plugin did not activate through its bare package name')
}

function checkShellSpec({ mode, url, authenticationUrl }: DesktopShellSpec, version: string): void {
  check(
    mode === desktopFixedShellMode(process.platform),
    `desktop plugin produced an unexpected shell mode: ${mode}`,
  )
  const markers = `tovu-desktop-mode=${mode}&tovu-desktop-platform=darwin&tovu-desktop-version=${version}`
  const inset = mode === 'compatibility' ? '&tovu-desktop-titlebar-inset=36' : ''
  checkUrl(
    url === `${WEB_ROOT}?${markers}&tovu-desktop-material=transparent${inset}`,
    'desktop plugin produced an unexpected renderer URL',
    url,
  )
  checkUrl(
    authenticationUrl === `${WEB_ROOT}?token=${TOKEN}`,
    'desktop plugin produced an unexpected authentication URL',
    authenticationUrl,
  )
}

async function bootAndCheck(
  installation: Installation,
  { rootConfig, bareModuleBaseUrl, profile }: PreparedDesktopProfile,
  launchEnvironment: LaunchEnvironmentSnapshot,
): Promise<void> {
  checkManifestResolution(installation, profile.dir)
  const version = packageVersion(installation.root)
  const services = substitutes(launchEnvironment, new ScheduledShell(), version)
  const patches = [{ insert: [SHELL_ROW, MARKET_ROW, THIRD_PARTY_ROW] }]
  const setUp = (ctx: Context) => provideSubstitutes(ctx, services)

  const root = await boot(BOOT_NAME, rootConfig, patches, setUp, bareModuleBaseUrl)
  await releasing(
    () => root.fiber.dispose(),
    async () => {
      const spec = await services.desktopRuntime.mountScheduled()
      checkRows(root)
      checkShellSpec(spec, version)
      check(
        spec.rendererAccessHeader === services.desktopBrowserAccess.rendererHeader,
        'desktop plugin did not preserve the launcher browser capability',
      )
    },
  )
}

async function verifyInHome(installation: Installation, home: string): Promise<void> {
  const { prepareDesktopProfile } = await installation.load('profile')
  const { installProfilePackageResolver } = await installation.load('module-resolution')
  const launchEnvironment = createLaunchEnvironmentSnapshot([
    { source: 'process', values: { ...process.env } },
  ])
  const launchPath = launchEnvironment.get('PATH')?.value

  const pnpm = await installation.installPnpmRuntime(
    process.execPath,
    join(home, 'runtime-commands'),
    process.env,
  )
  await releasing(pnpm.dispose, () => {
    const prepared = prepareDesktopProfile(undefined, home)
    installLinkedPlugin(home, prepared.profile.dir, { pathDir: pnpm.pathDir, launchPath })
    return releasing(installProfilePackageResolver(prepared.bareModuleBaseUrl), () =>
      bootAndCheck(installation, prepared, launchEnvironment),
    )
  })
}

function verifyLoaderBoot(installation: Installation): Promise<void> {
  return withTemporaryFolder('tovu-desktop-loader-', (home) =>
    releasing(suspendVariables(RUNNER_ENVIRONMENT_NAMES), () =>
      releasing(enterHome(home), () => verifyInHome(installation, home)),
    ),
  )
}

await runCommand(() => withInstallation(verifyLoaderBoot))
