/*
 * Lets the user choose a workspace folder in the native dialog, and separately judges the volume
 * that a folder lies on. Picking does not validate, so a caller has to pass the chosen path on
 * itself. A volume is admitted silently, admitted if the user agrees, or refused with an
 * explanation.
 */
import type { OpenDialogOptions, OpenDialogReturnValue } from 'electron'
import { desktopError } from '../contracts/errors.ts'
import type { DesktopPlatform } from '../contracts/presentation.ts'
import { shareInFlight } from '../contracts/single-run.ts'
import {
  evaluateWindowsWorkspaceVolume,
  formatWindowsVolumeConcern,
} from '../diagnostics/volumes/concerns.ts'
import type { WindowsVolumeQuery } from '../diagnostics/volumes/query.ts'
import type { RuntimeSurface } from './runtime-dialogs.ts'
import { workspaceCopy } from './texts/workspace-texts.ts'

export interface NativeWorkspaceAdmissionOptions extends RuntimeSurface {
  readonly platform: DesktopPlatform
  readonly canPickDirectory: boolean
  readonly volumeQuery?: WindowsVolumeQuery
  showOpenDialog(options: OpenDialogOptions): Promise<OpenDialogReturnValue>
}

/** The choice of a workspace folder, and the storage rules that it must pass before the client keeps it. */
export class NativeWorkspaceAdmission {
  readonly #options: NativeWorkspaceAdmissionOptions

  constructor(options: NativeWorkspaceAdmissionOptions) {
    this.#options = options
  }

  /**
   * The wrapper gives calls that arrive during an open dialog the same answer, and a later call
   * opens a new one. As an arrow function it keeps its `this` when a caller takes it off the
   * instance.
   */
  readonly pickDirectory = shareInFlight(async (): Promise<string | null> => {
    // These functions are called without their options object, so they must not rely on `this`.
    const { canPickDirectory, platform, locale, showOpenDialog } = this.#options
    if (!canPickDirectory) throw desktopError(`native workspace picker is unavailable on ${platform}`)
    const { canceled, filePaths } = await showOpenDialog({
      title: workspaceCopy[locale()].chooserTitle,
      properties: ['openDirectory', 'dontAddToRecent'],
    })
    // A cancelled dialog and an empty selection both become null.
    return canceled ? null : (filePaths[0] ?? null)
  })

  async validateDirectory(path: string): Promise<boolean> {
    const { platform, volumeQuery, logError } = this.#options
    const volume = evaluateWindowsWorkspaceVolume(platform, path, volumeQuery)
    if (volume.action === 'allow') return true
    // Logged before the dialog opens, so the concern is on record even if the dialog fails.
    logError(`unsafe workspace volume: ${formatWindowsVolumeConcern(volume.concern)}`)
    const decision =
      volume.action === 'confirm'
        ? await this.#askAboutRemovable(path)
        : await this.#block(path, volume.concern.fileSystem)
    logError(`workspace volume decision=${decision} path=${path}`)
    return decision === 'confirmed'
  }

  async #askAboutRemovable(path: string): Promise<'confirmed' | 'cancelled'> {
    const copy = workspaceCopy[this.#options.locale()]
    const { response } = await this.#options.showMessageBox({
      type: 'warning',
      title: copy.removableTitle,
      message: copy.removableMessage,
      detail: `${copy.removableDetail}\n\n${path}`,
      buttons: [copy.useFolder, copy.chooseAnother],
      defaultId: 1,
      cancelId: 1,
    })
    // Index 1 is both the default and the cancel button, so closing the box declines. Only the
    // first button admits the folder.
    return response === 0 ? 'confirmed' : 'cancelled'
  }

  async #block(path: string, fileSystem: string | undefined): Promise<'blocked'> {
    const copy = workspaceCopy[this.#options.locale()]
    await this.#options.showMessageBox({
      type: 'error',
      title: copy.blockedTitle,
      message: copy.blockedMessage(fileSystem),
      detail: `${copy.blockedDetail}\n\n${path}`,
      buttons: [copy.chooseAnother],
      defaultId: 0,
      cancelId: 0,
    })
    return 'blocked'
  }
}
