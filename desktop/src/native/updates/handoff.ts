// From a confirmed version to its running installer (Windows) or its opened disk image (macOS).
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { app, type SaveDialogOptions, type SaveDialogReturnValue } from 'electron'
import { restoreInheritedEnvironment } from '../../base/inherited-environment.ts'
import { retryInBackground } from '../../base/patient-files.ts'
import { PRIVATE_DIRECTORY_MODE } from '../../base/state-file.ts'
import { desktopError, errorMessage } from '../../contracts/errors.ts'
import { isRecord } from '../../contracts/records.ts'
import type { DesktopReleaseChannel, InstallerDigests } from '../../contracts/updates.ts'
import { openPath } from '../../local-windows/open-path.ts'
import { desktopUpdateFilename, INSTALLER_PATIENCE_MS } from '../../updates/download/artifact.ts'
import { downloadDesktopUpdate } from '../../updates/download/download.ts'
import {
  type DesktopUpdateArtifact,
  desktopUpdatesDirectory,
  recordDesktopUpdateArtifact,
} from '../../updates/download/pending-installer.ts'
import type { NativePlatformStrategy } from '../platform-strategy.ts'
import type { RuntimeSurface } from '../runtime-dialogs.ts'
import { desktopNativeCopy } from '../texts/dialog-texts.ts'
import { requestWithoutFollowing } from './installer-request.ts'
import { withProgressWindow } from './progress-window.ts'
import { confirmRestartToInstall, reportRefusedInstaller } from './questions.ts'

/** Silent, over the present installation, and starting the application again when done. */
const INSTALLER_ARGUMENTS = ['/S', '--updated', '--force-run']

/**
 * What the handoff needs from its surroundings, beyond the dialogs, locale and log of the surface.
 */
export interface HandoffRuntime extends RuntimeSurface {
  readonly platform: NativePlatformStrategy
  showSaveDialog(options: SaveDialogOptions): Promise<SaveDialogReturnValue>
  /** The way to end the application for the installer; there is none while no shell is registered. */
  shellExit(): (() => Promise<void>) | undefined
}

export interface ConfirmedUpdate {
  readonly version: string
  readonly channel: DesktopReleaseChannel
  readonly sha256: InstallerDigests | undefined
  readonly signal: AbortSignal
}

/** A download that fails is silent, and the tray goes on offering it. What the system refuses is said. */
export async function downloadAndOpenUpdate(runtime: HandoffRuntime, update: ConfirmedUpdate): Promise<void> {
  try {
    await deliverUpdate(runtime, update)
  } catch (cause) {
    // Node's system errors carry a syscall, such as 'spawn' or 'rename'; network faults raised
    // without one stay silent. After an abort nothing is shown, since the flow was ended on
    // purpose.
    if (isRecord(cause) && cause.syscall && !update.signal.aborted) {
      runtime.logError(`failed to install the update: ${errorMessage(cause)}`)
      await reportRefusedInstaller(runtime)
    }
    // Rethrown in both cases, so that the caller learns of the failure after the user has read
    // about it.
    throw cause
  }
}

/**
 * Chooses a destination, downloads to it and hands the file over, in this order on both platforms.
 * The platform decides just the first and the last step. The signal is checked between the steps
 * because a dialog or a transfer can outlast the wish to update.
 */
async function deliverUpdate(runtime: HandoffRuntime, update: ConfirmedUpdate): Promise<void> {
  const { version, channel, signal } = update
  const platform = runtime.platform.updateDownloadPlatform
  if (!platform) throw desktopError(`updates are unavailable on ${runtime.platform.platform}`)
  const [chooseDestination, handOver] =
    platform === 'win32' ? [placeInUpdatesFolder, restartIntoInstaller] : [askWhereToSave, openDiskImage]

  const destinationPath = await chooseDestination(runtime, desktopUpdateFilename(platform, version, channel))
  // No destination ends the flow quietly, before a request is made or a window opened.
  if (!destinationPath) return
  signal.throwIfAborted()
  const path = await withProgressWindow(runtime.locale(), version, (onProgress) =>
    downloadDesktopUpdate({
      ...update,
      platform,
      destinationPath,
      request: requestWithoutFollowing,
      onProgress,
    }),
  )
  // An abort may arrive just as the transfer completes, and must still keep the installer from
  // being offered.
  signal.throwIfAborted()
  await handOver(runtime, { platform, version, path }, signal)
}

/** An installer that is never cleaned up is no reason to withhold the update. */
function remember({ logError }: RuntimeSurface, artifact: DesktopUpdateArtifact): Promise<void> {
  // The failure is turned into a log entry, so awaiting this does not stop the handover.
  return recordDesktopUpdateArtifact(app.getPath('userData'), artifact).catch((cause: unknown) =>
    logError(`failed to remember update installer for cleanup: ${errorMessage(cause)}`),
  )
}

// Windows

async function placeInUpdatesFolder(
  { logError }: RuntimeSurface,
  fileName: string,
): Promise<string | undefined> {
  try {
    const directory = desktopUpdatesDirectory(app.getPath('userData'))
    // With recursive set, an existing folder is no error. The mode applies to a folder that is
    // created here and does not change one that exists.
    await mkdir(directory, { recursive: true, mode: PRIVATE_DIRECTORY_MODE })
    return join(directory, fileName)
  } catch (cause) {
    logError(`failed to prepare the update directory: ${errorMessage(cause)}`)
    // The caller treats this like a cancelled chooser: the flow ends without a download, and the
    // log holds the reason.
    return undefined
  }
}

/**
 * Launches first and exits second, so that a launch that fails leaves the application running and
 * able to say so.
 */
async function restartIntoInstaller(
  runtime: HandoffRuntime,
  artifact: DesktopUpdateArtifact,
  signal: AbortSignal,
): Promise<void> {
  // Declining leaves the downloaded file in place and writes no record.
  if (!(await confirmRestartToInstall(runtime))) return
  // Has to precede the launch: once the application exits, there is no later moment to record what
  // the next version should delete.
  await remember(runtime, artifact)
  // Looked up before the launch, since an installer started without a way to exit would run
  // against an open application.
  const exit = runtime.shellExit()
  if (!exit) throw desktopError('no active shell can exit for update installation')
  signal.throwIfAborted()
  await launchWindowsUpdateInstaller(runtime, artifact.path, signal)
  await exit()
}

async function launchWindowsUpdateInstaller(
  { logError }: RuntimeSurface,
  path: string,
  signal: AbortSignal,
): Promise<void> {
  // As a rule the installer has Explorer start the new version. Without one it does so itself, in this environment.
  const env = { ...process.env }
  // Works on the copy, so the running application keeps its own variables if the launch fails.
  restoreInheritedEnvironment(env)
  async function startInstaller() {
    // Not hidden: an installer that needs the user after all would wait where nobody can see it.
    const options = { env, detached: true, stdio: 'ignore', windowsHide: false } as const
    const started = spawn(path, INSTALLER_ARGUMENTS, options)
    // once() rejects when 'error' comes before 'spawn'. That turns a file that cannot be started
    // into a rejection, which the retry below can act on.
    await once(started, 'spawn')
    return started
  }
  const child = await retryInBackground(startInstaller, INSTALLER_PATIENCE_MS, signal)
  // once() has removed its own listeners by now, and a child's 'error' event without a listener
  // would be thrown in this process.
  child.on('error', (cause) => logError(`update installer failed after launch: ${errorMessage(cause)}`))
  // Together with detached and the ignored stdio, this lets the application exit while the
  // installer goes on.
  child.unref()
}

// macOS

async function askWhereToSave(runtime: HandoffRuntime, fileName: string): Promise<string | undefined> {
  const copy = desktopNativeCopy(runtime.locale())
  const { canceled, filePath } = await runtime.showSaveDialog({
    title: copy.saveInstallerTitle,
    defaultPath: join(app.getPath('downloads'), fileName),
    buttonLabel: copy.saveAndDownload,
    filters: [{ name: copy.diskImage, extensions: ['dmg'] }],
    properties: ['createDirectory', 'showOverwriteConfirmation', 'dontAddToRecent'],
  })
  // Undefined after a cancelled dialog makes deliverUpdate stop before the download.
  return canceled ? undefined : filePath
}

async function openDiskImage(
  surface: RuntimeSurface,
  artifact: DesktopUpdateArtifact,
  signal: AbortSignal,
): Promise<void> {
  // Recorded before opening, so that an image that fails to open is still known to the cleanup.
  await remember(surface, artifact)
  // A refusal comes back as text and not as a rejection, so it has to be checked and thrown here.
  const failure = await openPath(artifact.path)
  if (failure) throw desktopError(`failed to open update disk image: ${failure}`)
  // The image is open by now; an abort at this point just saves the user the instructions.
  signal.throwIfAborted()
  const copy = desktopNativeCopy(surface.locale())
  await surface.showMessageBox({
    type: 'info',
    title: copy.updateDownloadedTitle,
    message: copy.updateReady(artifact.version),
    detail: copy.macInstallInstructions,
    buttons: [copy.ok],
    defaultId: 0,
  })
}
