// Boots the complete Web profile as composed for Windows, on any operating system. Only the launcher's native
// side is substituted. TOVU_VERIFY_FR=1 asks for the Ferrow bridge; TOVU_VERIFY_FR_BROKEN=1 breaks it first.
import { join } from 'node:path'
import type { Context } from '@tarnel-ai/korvel'
import { boot } from '@tarnel-ai/tovu-app-boot'
import { provideCommandLine } from '@tarnel-ai/tovu-command-line'
import { createLaunchEnvironmentSnapshot, LAUNCH_ENVIRONMENT_KEY } from '@tarnel-ai/tovu-launch-environment'
import { createDesktopBrowserAccess } from '../../src/host/web/browser-access.ts'
import type { PreparedDesktopProfile } from '../../src/profile.ts'
import type { DesktopPnpmBootstrap } from '../../src/profiles/packages/pnpm-contract.ts'
import type { DesktopPnpmRuntimeInstallation } from '../../src/terminal/command-runtime.ts'
import { runCommand } from '../command.ts'
import { doNothing, enterHome, fixedToken, INERT_LAN_HTTPS, provideSubstitutes } from './boot/substitutes.ts'
import { check } from './check.ts'
import { type Installation, withInstallation } from './installation.ts'
import {
  type BridgeSelection,
  bootPatches,
  composeProfile,
  installProbePlugin,
} from './profile/composition.ts'
import {
  checkDesktopServices,
  checkDirectoryPicker,
  checkPresets,
  checkProbe,
  checkShell,
  checkTray,
} from './profile/host-checks.ts'
import { WindowsRuntimeSubstitute } from './profile/runtime.ts'
import {
  checkCompatibilityProfile,
  checkSeededView,
  checkStoredChoiceIsKept,
  checkUserChangeSurvives,
  seedFreshProfile,
} from './profile/transcript-seed.ts'
import { verifyWebRoot } from './profile/web-root.ts'
import { createTemporaryFolder, releasing, removeFolder, writeFolder } from './scratch.ts'

const BOOT_NAME = 'tovu-plugin-desktop-profile-smoke'
const SETTINGS = 'tovu-desktop:\n  mode: advanced\nagent-presets:\n  default: standard\n'
const PROFILE_NAME = 'desktop'

/** Registers a step of the clean-up, which runs them in reverse. */
type Own = (release: () => unknown) => void

type BootedProfile = Awaited<ReturnType<typeof bootProfile>>

async function prepareHome(
  installation: Installation,
  home: string,
  bridge: BridgeSelection,
): Promise<PreparedDesktopProfile> {
  writeFolder(home, { 'settings.yaml': SETTINGS })
  await checkStoredChoiceIsKept(installation)
  const prepared = await composeProfile(installation, home, bridge)
  await seedFreshProfile(installation, prepared.settingsDocument)
  await checkCompatibilityProfile(installation)
  if (bridge.isBroken)
    check(prepared.frFailure && !prepared.frEnabled, 'Broken FR bundle did not fail closed')
  installProbePlugin(prepared.profile.dir)
  return prepared
}

function pnpmBootstrap(
  installation: Installation,
  { profile, homeDir }: PreparedDesktopProfile,
  { nodeBinDir, nodeShimPath, clearEnvironmentPath }: DesktopPnpmRuntimeInstallation,
): DesktopPnpmBootstrap {
  return {
    activeProfileName: PROFILE_NAME,
    activeProfileDir: profile.dir,
    homeDir,
    appExecutable: process.execPath,
    pnpmBinPath: installation.pnpmBinPath,
    platformVersion: installation.platformVersion,
    nodeBinDir,
    nodeShimPath,
    clearEnvironmentPath,
    tovuBootstrapPath: installation.bootstrapPath,
  }
}

async function bootProfile(installation: Installation, prepared: PreparedDesktopProfile, own: Own) {
  const { homeDir, profile, rootConfig, bareModuleBaseUrl } = prepared
  const { DesktopProfileService } = await installation.load('profile-service')
  const { installProfilePackageResolver } = await installation.load('module-resolution')
  const pnpm = await installation.installPnpmRuntime(
    process.execPath,
    join(homeDir, 'runtime-commands'),
    process.env,
  )
  own(pnpm.dispose)

  const current = { name: PROFILE_NAME, dir: profile.dir }
  const bundles = profile.layers.map((layer) => layer.packageName)
  const runtime = new WindowsRuntimeSubstitute(homeDir)
  const browserAccess = createDesktopBrowserAccess(false, fixedToken(9))
  const services = {
    [LAUNCH_ENVIRONMENT_KEY]: createLaunchEnvironmentSnapshot([]),
    desktopBrowserAccess: browserAccess,
    desktopLanHttps: INERT_LAN_HTTPS,
    desktopRuntime: runtime,
    desktopPnpmBootstrap: pnpmBootstrap(installation, prepared, pnpm),
  }
  async function setUp(ctx: Context): Promise<void> {
    provideSubstitutes(ctx, services)
    await ctx.plugin(DesktopProfileService, {
      current,
      list: () => [{ ...current, exists: true, bundles, webCapable: true }],
      persistSelection: doNothing,
      requestRestart: doNothing,
    })
    provideCommandLine(ctx, { args: ['--host', '127.0.0.1', '--port', '0'], exit: doNothing })
  }

  own(installProfilePackageResolver(bareModuleBaseUrl))
  const root = await boot(BOOT_NAME, rootConfig, bootPatches(prepared), setUp, bareModuleBaseUrl)
  own(() => root.fiber.dispose())
  await runtime.mountScheduled()
  return { root, runtime, current, rendererHeader: browserAccess.rendererHeader }
}

async function checkHost(
  installation: Installation,
  { homeDir, settingsDocument }: PreparedDesktopProfile,
  { root, runtime, current, rendererHeader }: BootedProfile,
): Promise<void> {
  const { DESKTOP_SETTINGS_NAMESPACE } = await installation.load('index')
  checkDesktopServices(root, current)
  await checkPresets(root)
  checkProbe(root, current)
  await checkDirectoryPicker(root, homeDir)
  checkShell(runtime, root.webServer.port, rendererHeader)
  check(
    root.settings.get(DESKTOP_SETTINGS_NAMESPACE)?.mode === 'advanced',
    'assembled Host settings are missing the advanced tovu-desktop mode',
  )
  checkSeededView(root)
  await checkUserChangeSurvives(installation, root, settingsDocument)
  checkTray(runtime)
}

async function verifyProfileBoot(installation: Installation, own: Own): Promise<void> {
  const home = createTemporaryFolder('tovu-desktop-profile-')
  own(() => removeFolder(home))
  own(enterHome(home))
  const bridge = {
    isRequested: process.env.TOVU_VERIFY_FR === '1',
    isBroken: process.env.TOVU_VERIFY_FR_BROKEN === '1',
  }

  const prepared = await prepareHome(installation, home, bridge)
  const booted = await bootProfile(installation, prepared, own)
  await checkHost(installation, prepared, booted)
  await verifyWebRoot(booted.runtime.spec, {
    home,
    isBridgeActive: bridge.isRequested && !bridge.isBroken,
    service: (name) => booted.root.get(name),
  })
}

/** A failing step ends the clean-up: a Host that did not stop may still be using its home. */
function withCleanUp(body: (own: Own) => Promise<void>): Promise<void> {
  const releases: (() => unknown)[] = []
  const cleanUp = async () => {
    for (const release of releases.toReversed()) await release()
  }
  return releasing(cleanUp, () => body((release) => releases.push(release)))
}

await runCommand(() =>
  withInstallation((installation) => withCleanUp((own) => verifyProfileBoot(installation, own))),
)
