/*
 * Waits for Electron and then builds the environment and the package commands that later stages
 * launch child processes with. The login shell's variables are adopted first, so that the layered
 * environment is loaded on top of them. In between, Safe Mode is offered to recovery and the
 * process-wide failure handlers are installed. This stage belongs before the one that sets
 * `TOVU_HOME`, because the snapshot must not contain that value.
 */
import { join } from 'node:path'
import { installFailLoud, loadLayeredEnv } from '@tarnel-ai/tovu-app-boot'
import type { LaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'
import { app, Menu } from 'electron'
import { DESKTOP_APP_ID, DESKTOP_PACKAGE_NAME } from '../../../base/identity.ts'
import { noteAdditions } from '../../../base/inherited-environment.ts'
import { outputPath } from '../../../base/package-paths.ts'
import { desktopError } from '../../../contracts/errors.ts'
import { packagedDependencyPath } from '../../../profiles/resolution/packaged-runtime-path.ts'
import { installDesktopPnpmRuntime } from '../../../terminal/command-runtime.ts'
import { resolveDesktopShellEnvironment } from '../../../terminal/shell-environment.ts'
import type { PackageCommands } from '../../recovery-actions/controller-hooks.ts'
import type { Start } from '../begin.ts'
import { prepareSafeMode } from '../safe-mode.ts'

/** What every child process of this start is launched with. */
export interface Launch {
  /** Taken before the start sets `TOVU_HOME`. */
  readonly environment: LaunchEnvironmentSnapshot
  readonly commands: PackageCommands
  releasePnpmRuntime(): void
}

export async function becomeReady(start: Start): Promise<Launch> {
  await app.whenReady()

  start.progress.enter('shell-environment')
  if (process.platform === 'win32') {
    // Windows uses this id to group taskbar windows and to attribute notifications to the
    // application.
    app.setAppUserModelId(DESKTOP_APP_ID)
    // The sign-in page would otherwise show the platform's default menu bar.
    Menu.setApplicationMenu(null)
  }
  await adoptLoginShellEnvironment()
  // Not offered when the start is already in Safe Mode. The preparation itself runs only when the
  // action is chosen.
  if (!start.safeMode) start.recovery.offer({ enterSafeMode: () => prepareSafeMode(start.userDataDir) })
  failLoudly(start)

  start.progress.enter('runtime-bootstrap')
  // Relies on the working directory, which `adoptLoginShellEnvironment` may just have moved from
  // `/` to the user's folder.
  const environment = noteAdditions(() => loadLayeredEnv(DESKTOP_PACKAGE_NAME, process.cwd()))
  return { environment, ...installPackageCommands(start) }
}

/** Started from the Finder or a launcher, the application has neither the user's folder nor their `PATH`. */
async function adoptLoginShellEnvironment(): Promise<void> {
  const { isPackaged } = app
  const home = app.getPath('home')
  // Only a packaged application standing at the root is moved. A development run, or one started
  // from a terminal in some folder, keeps its directory.
  if (isPackaged && process.cwd() === '/') process.chdir(home)
  const { updates } = await resolveDesktopShellEnvironment({
    environment: process.env,
    home,
    isPackaged,
    platform: process.platform,
  })
  // Merges into the live environment: variables named in `updates` are replaced and the others
  // stay.
  Object.assign(process.env, updates)
}

function failLoudly({ logger, exit, generation }: Start): void {
  // Stands in for `process`: messages go to the logger and the exit goes through `finalExit`. `on`
  // and `off` are bound because they are called detached from `process`.
  const facade = {
    on: process.on.bind(process),
    off: process.off.bind(process),
    stderr: logger,
    exit: exit.finalExit,
  }
  // The release callback lets a fatal failure give up what this generation owns. What the
  // installation returns is kept for the moment of leaving.
  exit.onLeaving(installFailLoud(DESKTOP_PACKAGE_NAME, facade, () => generation.release()))
}

function installPackageCommands(start: Start): Omit<Launch, 'environment'> {
  // Undefined under plain Node, where the plugin runtime cannot work, so the start stops here.
  const platformVersion = process.versions.electron
  if (!platformVersion) throw desktopError('plugin runtime requires the Electron runtime version')
  const appExecutable = process.execPath
  const pnpmBinPath = packagedDependencyPath(import.meta.url, 'pnpm/bin/pnpm.mjs')
  const runtime = installDesktopPnpmRuntime({
    platform: start.runtime.platform,
    appExecutable,
    pnpmBinPath,
    shellPlatformVersion: platformVersion,
    stateDir: join(start.userDataDir, 'runtime-commands'),
  })
  // The generation owns the runtime's disposal, and the function that `own` returns is passed on
  // as well, so that an in-process Host can be given it.
  return {
    releasePnpmRuntime: start.generation.own(() => runtime.dispose()),
    commands: {
      appExecutable,
      platformVersion,
      pnpmBinPath,
      pnpmBinDir: runtime.pathDir,
      nodeBinDir: runtime.nodeBinDir,
      nodeShimPath: runtime.nodeShimPath,
      clearEnvironmentPath: runtime.clearEnvironmentPath,
      tovuBootstrapPath: outputPath('desktop-cli.js'),
    },
  }
}
