// The one set-up of a Host's root, whether it runs in a child process or in the main process.
import type { Context } from '@tarnel-ai/korvel'
import { boot } from '@tarnel-ai/tovu-app-boot'
import { provideCommandLine } from '@tarnel-ai/tovu-command-line'
import { LAUNCH_ENVIRONMENT_KEY } from '@tarnel-ai/tovu-launch-environment'
import { logFailure } from '../../base/error-log.ts'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { DESKTOP_SETTINGS_NAMESPACE } from '../../contracts/desktop-settings.ts'
import { DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE } from '../../contracts/notification-settings.ts'
import type { DesktopPlatform } from '../../contracts/presentation.ts'
import type { DesktopRuntime } from '../../contracts/runtime.ts'
import { FileExporter } from '../../diagnostics/logs/file-exporter.ts'
import type { LogFileSink } from '../../diagnostics/logs/file-sink.ts'
import { installProfilePackageResolver } from '../../profiles/resolution/module-resolution.ts'
import { DesktopProfileService } from '../../profiles/service/profile-service.ts'
import { DesktopProfilePreferenceQueue } from '../../profiles/state/preference-queue.ts'
import type { DesktopHostOptions } from '../options.ts'
import { DesktopSettingsController } from '../settings/controller.ts'
import { storedDesktopSettings } from '../stored-settings.ts'
import type { GenerationAccess } from './access.ts'
import { DesktopActionsService } from './actions-service.ts'
import { profileOperations } from './profile-operations.ts'
import { settingsOperations } from './settings-operations.ts'

export interface Generation extends GenerationAccess {
  readonly options: DesktopHostOptions
  readonly runtime: DesktopRuntime
  bindHost(root: Context): void
  requestQuit(code: number): void
}

/** All that differs between the two places where a Host can run. */
export interface HostSurroundings {
  readonly logSink: LogFileSink | undefined
  /** Releases that the root takes over, by label. They run after everything else of it has ended. */
  readonly releases: Readonly<Record<string, (() => unknown) | undefined>>
  /** Runs while no part of the framework has opened a session or read the settings. */
  beforeBoot?(): Promise<void>
}

export async function bootGeneration(
  generation: Generation,
  surroundings: HostSurroundings,
): Promise<Context> {
  const { prepared, marketUserDataDir, profilePreferences } = generation.options
  const preferences = new DesktopProfilePreferenceQueue(
    marketUserDataDir,
    prepared.profile.dir,
    profilePreferences,
  )
  const exporter = surroundings.logSink && new FileExporter(surroundings.logSink)
  const releaseResolver = installProfilePackageResolver(prepared.bareModuleBaseUrl)
  const releases = {
    ...surroundings.releases,
    'flush Profile preference writes': () => preferences.flush(),
    'profile package resolution': releaseResolver,
  }

  async function setUp(ctx: Context): Promise<void> {
    // Imports then go through the profile's resolver, as they must in the packaged application.
    ctx.loader.internal = undefined
    generation.bindHost(ctx)
    for (const [label, release] of Object.entries(releases)) {
      ctx.effect(() => release, `tovu-plugin-desktop: ${label}`)
    }
    if (exporter) ctx.logger.exporter(exporter)
    await provideServices(ctx, generation, preferences)
  }

  try {
    await surroundings.beforeBoot?.()
    const { rootConfig, patches, bareModuleBaseUrl } = prepared
    const root = await boot(DESKTOP_PACKAGE_NAME, rootConfig, patches, setUp, bareModuleBaseUrl)
    followSettings(root, generation.runtime.platform, preferences, exporter)
    return root
  } catch (cause) {
    releaseResolver()
    throw cause
  }
}

async function provideServices(
  ctx: Context,
  { options, runtime, browserAccess, lanHttps, requestQuit }: Generation,
  preferences: DesktopProfilePreferenceQueue,
): Promise<void> {
  ctx.provide(LAUNCH_ENVIRONMENT_KEY, options.desktopLaunchEnvironment)
  ctx.provide('desktopBrowserAccess', browserAccess)
  ctx.provide('desktopLanHttps', lanHttps)
  ctx.provide('desktopRuntime', runtime)
  ctx.provide('desktopPnpmBootstrap', options.desktopPnpmBootstrap)
  ctx.provide('desktopUserSwitch', { available: options.canSwitchUser })
  await ctx.plugin(DesktopActionsService, {
    openTerminal: () => runtime.openTerminal(),
    requestRestart: () => runtime.requestRestart(),
  })
  await ctx.plugin(DesktopProfileService, profileOperations(ctx, options, runtime))
  const operations = settingsOperations(ctx, runtime, preferences, options.prepared.frEnabled)
  ctx.provide('desktopSettingsController', new DesktopSettingsController(operations))
  provideCommandLine(ctx, { args: ['--port', String(options.prepared.port)], exit: requestQuit })
}

/** Keeps the log's threshold and the profile's stored preferences in step with the settings. */
function followSettings(
  root: Context,
  platform: DesktopPlatform,
  preferences: DesktopProfilePreferenceQueue,
  exporter: FileExporter | undefined,
): void {
  // Held, since a write that the stop flushes runs after the root has withdrawn its services.
  const settings = root.get('settings')
  const applyLogLevel = () =>
    exporter?.setThreshold(settings?.get(DESKTOP_SETTINGS_NAMESPACE)?.logLevel ?? 'info')
  const current = () => ({
    desktop: (settings && storedDesktopSettings(settings, platform)) ?? preferences.current,
    notifications:
      settings?.get(DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE) ?? preferences.current.notifications,
  })

  const capture = () =>
    preferences
      .captureSettings(current)
      .catch(logFailure(root.logger, 'failed to capture active Profile settings'))

  applyLogLevel()
  root.on('settings/updated', (namespace) => {
    if (namespace === DESKTOP_SETTINGS_NAMESPACE) applyLogLevel()
    else if (namespace !== DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE) return
    void capture()
  })
  // What was saved during the start came before this listener, and the next start must not undo it.
  void capture()
}
