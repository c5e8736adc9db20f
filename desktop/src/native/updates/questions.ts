/*
 * Puts update questions and notices to the user in native message boxes, with the texts looked up
 * for the locale that the surface reports when the box is built. The two questions share one
 * helper that turns the pressed button into a boolean, while the notice has a single button and
 * hands nothing back.
 */
import { DESKTOP_RELEASE_CHANNEL } from '../../base/identity.ts'
import type { DesktopReleaseChannel } from '../../contracts/updates.ts'
import type { RuntimeSurface } from '../runtime-dialogs.ts'
import { desktopNativeCopy } from '../texts/dialog-texts.ts'

export function confirmUpdateDownload(
  surface: RuntimeSurface,
  version: string,
  channel: DesktopReleaseChannel,
): Promise<boolean> {
  const copy = desktopNativeCopy(surface.locale())
  // The detail is left undefined when the offered channel equals DESKTOP_RELEASE_CHANNEL.
  return askToGoOn(surface, {
    title: copy.updateAvailableTitle,
    message: copy.updateAvailableMessage(version),
    detail: channel === DESKTOP_RELEASE_CHANNEL ? undefined : copy.installStableAlongsideBeta,
    buttons: [copy.cancel, copy.update],
  })
}

export function confirmRestartToInstall(surface: RuntimeSurface): Promise<boolean> {
  const copy = desktopNativeCopy(surface.locale())
  return askToGoOn(surface, {
    title: copy.restartToInstallTitle,
    message: copy.restartToInstallMessage,
    detail: copy.restartToInstallDetail,
    buttons: [copy.later, copy.restartNow],
  })
}

export async function reportRefusedInstaller(surface: RuntimeSurface): Promise<void> {
  const copy = desktopNativeCopy(surface.locale())
  await surface.showMessageBox({
    type: 'warning',
    title: copy.installerRefusedTitle,
    message: copy.installerRefusedMessage,
    detail: copy.installerRefusedDetail,
    buttons: [copy.ok],
  })
}

async function askToGoOn(
  surface: RuntimeSurface,
  question: { title: string; message: string; detail?: string; buttons: [stop: string, goOn: string] },
): Promise<boolean> {
  // Button order carries the meaning: index 0 stops and index 1 goes on. Closing the box reports
  // cancelId 0, hence false.
  const { response } = await surface.showMessageBox({ type: 'info', ...question, defaultId: 1, cancelId: 0 })
  return response === 1
}
