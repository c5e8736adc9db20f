// The set-up before the platform is ready. A failure here goes to the fatal path, not to the failure route.
import { app, type BrowserWindow, crashReporter } from 'electron'
import { noteAdditions } from '../../base/inherited-environment.ts'
import { desktopProductVersion, outputPath } from '../../base/package-paths.ts'
import type { SwitchUserSession } from '../../contracts/runtime.ts'
import { startDesktopCrashEvidence } from '../../diagnostics/crashes/crash-evidence.ts'
import {
  installDesktopChildProcessLogging,
  installDesktopUncaughtExceptionLogging,
} from '../../diagnostics/crashes/process-watchers.ts'
import type { LogFileSink } from '../../diagnostics/logs/file-sink.ts'
import { openMainLogSink } from '../../diagnostics/logs/main-log.ts'
import { NativeStderrLogger } from '../../diagnostics/logs/stderr-logger.ts'
import { NativeDesktopRuntime } from '../../native/runtime.ts'
import type { DesktopSafeModePaths } from '../../recovery/safe-mode.ts'
import { getOrCreateDesktopInstallationId } from '../../updates/installation-id.ts'
import { loadDesktopEnvironment, resolveDesktopEnvironmentName } from '../environment/environment-file.ts'
import { tovuProductVersion } from '../environment/framework-version.ts'
import {
  desktopDefaultRelaunchArguments,
  desktopRecoveryModeRequested,
  isDesktopBackgroundScriptRequest,
  isDesktopInstallerQuitRequest,
} from '../lifetime/command-line.ts'
import { installSessionEnd } from '../lifetime/session-end.ts'
import { installShutdownRequests } from '../lifetime/shutdown.ts'
import { DesktopStartupGeneration } from '../lifetime/startup-generation.ts'
import { makeCopiedDataPrivate } from './copied-data.ts'
import { StartExit } from './exit.ts'
import { StartProgress } from './progress.ts'
import { RecoveryDesk } from './recovery-desk.ts'
import { removeSafeModeEnvironment, settleSafeMode } from './safe-mode.ts'

/** What an in-place user switch hands to the next start in the same process. */
export interface StartReentry {
  /**
   * The window that stays open across the switch, so the process is not left without one between
   * the two starts.
   */
  readonly residentWindow: BrowserWindow
  readonly session?: SwitchUserSession
}

/** The facts and owners that one start has from its beginning. What a stage makes, it returns. */
export interface Start {
  readonly reentry: StartReentry | undefined
  /**
   * Undefined in an ordinary start. Its presence is what marks a start as being in Safe Mode.
   */
  readonly safeMode: DesktopSafeModePaths | undefined
  readonly recoveryRequested: boolean
  /**
   * True unless TOVU_DESKTOP_ISOLATED_HOST is exactly 0; an unset variable leaves isolation on.
   */
  readonly isolatedHost: boolean
  readonly userDataDir: string
  /** Where the launcher keeps its state about profiles: the data folder, or Safe Mode's disposable one. */
  readonly profileStateDir: string
  readonly appVersion: string
  readonly tovuVersion: string
  readonly logSink: LogFileSink | undefined
  readonly logger: NativeStderrLogger
  readonly generation: DesktopStartupGeneration
  readonly progress: StartProgress
  readonly runtime: NativeDesktopRuntime
  readonly exit: StartExit
  readonly recovery: RecoveryDesk
}

/** Nothing when this launch only had a message for the running instance. */
export async function beginStart(reentry: StartReentry | undefined): Promise<Start | undefined> {
  // Comes first, so that the variables from the file are in place for everything below that reads
  // the environment.
  applyEnvironmentFile()
  const userDataDir = app.getPath('userData')
  makeCopiedDataPrivate(userDataDir)
  // A re-entry skips the lock because this process already holds it. For a fresh launch the lock
  // is requested before the installer check on purpose: a failed request is what passes the
  // command line to the running instance, whose second-instance handler then acts on it. An
  // installer request that does get the lock finds nothing to stop and simply quits.
  if (
    (!reentry && !app.requestSingleInstanceLock()) ||
    isDesktopInstallerQuitRequest(process.argv, process.platform)
  ) {
    app.quit()
    return undefined
  }

  const appVersion = desktopProductVersion()
  const tovuVersion = tovuProductVersion()
  const logSink = openMainLogSink(userDataDir, appVersion)
  // Built before the steps that can report trouble, since Safe Mode, the generation, the progress
  // and the recovery desk all take it.
  const logger = new NativeStderrLogger(logSink)
  const safeMode = settleSafeMode(userDataDir, logger)
  const generation = new DesktopStartupGeneration({ logger })
  const progress = new StartProgress({ userDataDir, appVersion, logger })
  const recovery = new RecoveryDesk(progress, logger, safeMode !== undefined)

  // The exit and the runtime need each other, so the exit reaches the runtime through a function
  // that looks it up when called. It must not be called before the runtime below has been
  // assigned.
  const exit = new StartExit(generation, {
    prepareToQuit: () => runtime.prepareToQuit(),
    prepareSafeMode: () => recovery.prepareSafeMode(),
  })
  const markRunClean = startDesktopCrashEvidence({ userDataDir, appVersion, crashReporter, logger })
  // What is registered with onLeaving from here on undoes something this start has set up. That
  // matters because a user switch begins another start in the same process, where leftover
  // listeners would answer twice.
  exit.onLeaving(markRunClean)
  if (safeMode) exit.onLeaving(() => removeSafeModeEnvironment(userDataDir, logger))
  exit.onLeaving(installDesktopChildProcessLogging(app, logger))

  const runtime: NativeDesktopRuntime = new NativeDesktopRuntime({
    logger,
    installationId: await getOrCreateDesktopInstallationId(userDataDir),
    restart: exit.restart,
    requestQuit: exit.ensureQuit,
    endForGood: exit.endForGood,
    // Every failure before the healthy commit belongs to the start, not to the runtime's own dialog.
    onRendererBoot: (report) => {
      // Only a failed boot is recorded here and answered with true. Other statuses give false.
      if (report.status === 'failed')
        progress.recorder.finishRendererBoot(report, runtime.rendererBootFailureReason)
      return report.status === 'failed'
    },
  })
  // The process-wide handlers are installed only now that the runtime exists, because quitting
  // goes through its prepareToQuit.
  exit.onLeaving(installDesktopUncaughtExceptionLogging(process, logger, exit.requestQuit))
  exit.onLeaving(installShutdownRequests(process, app, exit.requestQuit))
  // Uses quitForGood where the two handlers above use requestQuit, and also gets markRunClean, so
  // the run can be marked clean without waiting for the ordinary leaving steps.
  exit.onLeaving(installSessionEnd({ requestQuit: exit.quitForGood, markRunClean }))
  exit.onLeaving(installApplicationHandlers(runtime, recovery, exit))

  return {
    reentry,
    safeMode,
    recoveryRequested: desktopRecoveryModeRequested(),
    isolatedHost: process.env.TOVU_DESKTOP_ISOLATED_HOST !== '0',
    userDataDir,
    profileStateDir: safeMode?.userDataDir ?? userDataDir,
    appVersion,
    tovuVersion,
    logSink,
    logger,
    generation,
    progress,
    runtime,
    exit,
    recovery,
  }
}

function applyEnvironmentFile(): void {
  const name = resolveDesktopEnvironmentName(app.isPackaged)
  // Only a packaged application has a resources folder of its own to name; otherwise the loader
  // falls back to its default roots.
  const roots = app.isPackaged ? { resourcesRoot: process.resourcesPath } : {}
  // Runs inside noteAdditions, so that what the file adds to the environment can later be told
  // from what was inherited. The result goes to the console because the logger does not exist yet
  // at this point.
  const { path, applied } = noteAdditions(() => loadDesktopEnvironment(name, roots))
  if (applied.length > 0)
    console.log(`[tovu-plugin-desktop] env: ${name} (${path}) applied ${applied.join(', ')}`)
}

function installApplicationHandlers(
  runtime: NativeDesktopRuntime,
  recovery: RecoveryDesk,
  exit: StartExit,
): () => void {
  // A function and not a value, because the answer changes during the life of these handlers and
  // has to be current at each event.
  const ending = () => exit.shuttingDown || runtime.quitting
  const activated = () => void recovery.showPreHostSurface()
  // How macOS passes on a launch.
  const reopened = () => (ending() ? exit.launchAfterwards(desktopDefaultRelaunchArguments()) : activated())
  // Receives the full command line of the second process. While this one is ending, the launch is
  // kept for afterwards without its first entry, the executable: app --flag becomes --flag.
  const launchedAgain = (_event: unknown, argv: string[]) => {
    // Tested before everything else, so an installer can still end the application for good when
    // an ordinary quit is already under way. A background script request comes next and must not
    // bring up a window.
    if (isDesktopInstallerQuitRequest(argv, process.platform)) exit.quitForGood()
    else if (isDesktopBackgroundScriptRequest(argv, outputPath('main.js'))) return
    else if (ending()) exit.launchAfterwards(argv.slice(1))
    else if (!recovery.showPreHostSurface()) runtime.show()
  }
  app.on('activate', reopened).on('second-instance', launchedAgain)
  // Becoming active can also mean that the user merely switched back to the application, so this
  // handler only brings up a surface from before the Host and never the main window.
  if (process.platform === 'darwin') app.on('did-become-active', activated)
  // Removes the same function objects that were added. Taking off did-become-active where it was
  // never added has no effect, so no platform check is needed.
  return () =>
    app.off('activate', reopened).off('did-become-active', activated).off('second-instance', launchedAgain)
}
