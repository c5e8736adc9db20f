// A real Host, booted from an empty home. The package and the framework must have been built.
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { createLaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'
import { onTestFinished, vi } from 'vitest'
import { stringify } from 'yaml'
import { outputPath } from '../src/base/package-paths.ts'
import { notificationSettingsFrom } from '../src/contracts/notification-settings.ts'
import type { DesktopPlatform } from '../src/contracts/presentation.ts'
import type {
  DesktopHostOptions,
  DesktopHostStart,
  DesktopStartupGenerationHost,
} from '../src/host/options.ts'
import { startIsolatedDesktopHost } from '../src/host/process/supervisor.ts'
import { createRendererToken } from '../src/host/web/browser-access.ts'
import { desktopProfileStatePath } from '../src/profiles/catalog/selection.ts'
import { prepareDesktopProfile } from '../src/profiles/composition/prepare.ts'
import { desktopPluginStatePath } from '../src/profiles/plugins/disabled-state.ts'
import { packagedDependencyPath } from '../src/profiles/resolution/packaged-runtime-path.ts'
import { desktopProfilePreferencesFromSettings } from '../src/profiles/state/preferences.ts'
import { desktopReleaseUserDataLocations } from '../src/profiles/state/usage.ts'
import { temporaryFolder, writeFiles } from './files.ts'
import { type SendOptions, send } from './http.ts'
import { recordingRuntime } from './recording-runtime.ts'

export interface TestHostOptions {
  /** What the Host believes it runs on; it decides the mode and the Windows-only routes. */
  readonly platform?: DesktopPlatform
  /** The settings document by namespace. The port is always one that the system chooses. */
  readonly settings?: Record<string, object>
  /** By default a temporary folder that is no user's. */
  readonly homeDir?: string
  /** Further files of the home. */
  readonly files?: Record<string, string>
  /** Variables for the Host, for as long as the test runs. */
  readonly environment?: Record<string, string>
  readonly lanAddresses?: readonly string[]
  readonly canSwitchUser?: boolean
}

export type TestHost = Awaited<ReturnType<typeof bootTestHost>>

/** Everything that a Host is started with. Whatever Host gets bound is stopped when the test ends. */
export function testHostStart(options: TestHostOptions = {}) {
  const { platform = 'linux', settings = {} } = options
  const root = temporaryFolder({ 'data/.keep': '' })
  const homeDir = options.homeDir ?? join(root, 'home')
  const document = { ...settings, 'tovu-desktop': { ...settings['tovu-desktop'], port: 0 } }
  writeFiles(homeDir, { 'settings.yaml': stringify(document), ...options.files })
  for (const [name, value] of Object.entries({ TOVU_HOME: homeDir, ...options.environment }))
    vi.stubEnv(name, value)

  let bound: DesktopStartupGenerationHost | undefined
  const stop = async () => bound?.fiber.dispose()
  onTestFinished(async () => {
    await stop().finally(() => vi.unstubAllEnvs())
  })
  const start = {
    host: hostOptions(homeDir, join(root, 'data'), platform, options),
    runtime: recordingRuntime(platform),
    rendererToken: createRendererToken(),
    prepareCertificate: vi.fn<DesktopHostStart['prepareCertificate']>(async () => ({
      failureCode: 'no-address',
    })),
    bindHost(host: DesktopStartupGenerationHost) {
      bound = host
    },
    requestQuit: vi.fn<DesktopHostStart['requestQuit']>(),
    onFailure: vi.fn<DesktopHostStart['onFailure']>(),
  } satisfies DesktopHostStart
  return { ...start, stop }
}

/** Boots an isolated Host, and signs in to it as the main window does. */
export async function bootTestHost(options?: TestHostOptions) {
  const start = testHostStart(options)
  await startIsolatedDesktopHost(start)
  return connectToHost(start)
}

export async function connectToHost(start: ReturnType<typeof testHostStart>) {
  const [spec] = start.runtime.shells
  if (!spec) throw new Error('the Host scheduled no window')
  const { origin } = new URL(spec.url)
  /** For a browser: send it with every request, open `spec.authenticationUrl`, then `spec.url`. */
  const rendererHeader = { [spec.rendererAccessHeader.name]: spec.rendererAccessHeader.value }
  const exchange = await send(spec.authenticationUrl, { headers: rendererHeader })
  const cookie = exchange.headers['set-cookie']?.map((line) => line.split(';')[0]).join('; ')

  /** A request as the main window's page makes it. */
  const request = (path: string, options: SendOptions = {}) =>
    send(origin + path, { ...options, headers: { ...rendererHeader, cookie, origin, ...options.headers } })
  const post = (path: string, body: unknown = {}, headers?: SendOptions['headers']) =>
    request(path, {
      method: 'POST',
      body: JSON.stringify(body),
      headers: { 'content-type': 'application/json', ...headers },
    })
  const { homeDir, userDataDirectory, logDirectory } = start.host
  const log = () =>
    readdirSync(logDirectory)
      .filter((name) => !name.includes('.error'))
      .map((name) => readFileSync(join(logDirectory, name), 'utf8'))
      .join('')
  return { ...start, homeDir, userDataDirectory, spec, origin, rendererHeader, cookie, request, post, log }
}

function hostOptions(
  homeDir: string,
  userData: string,
  platform: DesktopPlatform,
  { lanAddresses, canSwitchUser = false }: TestHostOptions,
): DesktopHostOptions {
  const prepared = prepareDesktopProfile('1', homeDir, platform, 'desktop', undefined, undefined, {
    lanAddresses,
  })
  const notifications = notificationSettingsFrom(() => true)
  return {
    prepared,
    profilePreferences: desktopProfilePreferencesFromSettings(prepared, notifications, 'disabled'),
    homeDir,
    activeProfileName: 'desktop',
    pluginManagementStatePath: desktopPluginStatePath(userData),
    selectionStatePath: desktopProfileStatePath(userData),
    marketUserDataDir: userData,
    releaseUserDataLocations: desktopReleaseUserDataLocations(dirname(userData), userData),
    desktopLaunchEnvironment: createLaunchEnvironmentSnapshot([{ source: 'process', values: process.env }]),
    desktopPnpmBootstrap: {
      activeProfileName: 'desktop',
      activeProfileDir: prepared.profile.dir,
      homeDir,
      appExecutable: process.execPath,
      pnpmBinPath: packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs'),
      platformVersion: '43.0.0',
      nodeBinDir: dirname(process.execPath),
      nodeShimPath: process.execPath,
      clearEnvironmentPath: outputPath('runtime.js'),
      tovuBootstrapPath: outputPath('desktop-cli.js'),
    },
    logDirectory: join(userData, 'logs', 'host'),
    userDataDirectory: userData,
    canSwitchUser,
  }
}

/** The files that add a Host plugin with this body to every profile. It sees `ctx`, and may await. */
export function withPlugin(body: string, inject: readonly string[] = []): Record<string, string> {
  return {
    'korvel.patch.yml': stringify([{ insert: [{ id: 'test-plugin', name: '../../test-plugin.mjs' }] }]),
    'test-plugin.mjs': `export const inject = ${JSON.stringify(inject)}\nexport async function apply(ctx) {\n${body}\n}\n`,
  }
}
