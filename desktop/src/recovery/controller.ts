// The authority behind plugin removal and rollback while no Host runs. Each goes preview, confirmation,
// one execution, and only for as long as this start's profile is still the selected one.
import { assertAbsolutePath } from '../base/absolute-path.ts'
import { type IssuedPreview, isPreviewId, opaqueId, Previews } from '../base/previews.ts'
import { attempt } from '../contracts/attempt.ts'
import { desktopError } from '../contracts/errors.ts'
import type {
  DesktopStartupRecoveryOperationStage,
  DesktopStartupRecoverySnapshot,
} from '../contracts/recovery.ts'
import { assertDesktopProfileName } from '../profiles/catalog/profile-name.ts'
import type { ProfileCheckpointSlotId } from '../profiles/checkpoints/format.ts'
import type { DesktopProfileCheckpoint, RestoreResult } from '../profiles/checkpoints/store.ts'
import {
  type DesktopPluginStateBootstrap,
  type DesktopProfileManifestBundle,
  readDesktopProfileBundleInventory,
} from '../profiles/plugins/inventory.ts'
import {
  DesktopStartupRecoveryControllerError as ControllerError,
  safeMutationError,
  safeReadError,
} from './controller-error.ts'
import { projectBundle, projectCheckpoint } from './snapshot.ts'

/**
 * Between 8 and 160 word characters, dots, colons or hyphens, over the whole string: `start-01`
 * just passes, while `start` is too short and `start/01` holds a slash.
 */
const GENERATION_ID = /^[\w.:-]{8,160}$/

export interface DesktopStartupRecoveryGeneration {
  readonly profileName: string
  readonly generationId: string
}

/**
 * Narrowed to the three methods used here, so an object with no more than these will do.
 */
export type DesktopStartupRecoveryCheckpointStore = Pick<
  DesktopProfileCheckpoint,
  'listSlots' | 'restoreSlot' | 'completeDependencyMaterialization'
>

export interface DesktopStartupRecoveryControllerOptions {
  readonly pluginState: DesktopPluginStateBootstrap
  readonly generationId: string
  readonly checkpoints: DesktopStartupRecoveryCheckpointStore
  /** What is active now. */
  currentGeneration(): DesktopStartupRecoveryGeneration
  /**
   * Its resolving is not taken as proof: `executeUninstall` reads the inventory again afterwards.
   */
  uninstallPlugin(packageName: string): Promise<void>
  /** Rebuilds what the restored files require. */
  afterCheckpointRestore?(result: RestoreResult): Promise<void>
  openCheckpointDirectory(path: string): Promise<void>
  now?(): number
}

export interface DesktopStartupRecoveryUninstallPreview extends IssuedPreview {
  readonly packageName: string
}

export interface DesktopStartupRecoveryUninstallResult {
  readonly action: 'uninstall'
  readonly packageName: string
}

export interface DesktopStartupRecoveryCheckpointPreview extends IssuedPreview {
  readonly slotId: ProfileCheckpointSlotId
  readonly capturedAt: string
}

export interface DesktopStartupRecoveryCheckpointResult {
  readonly action: 'restore-checkpoint'
  readonly slotId: ProfileCheckpointSlotId
  readonly changedFiles: readonly string[]
}

/**
 * What a restore preview stands for. The caller gets the slot and the date back but not
 * `snapshotId`, which stays here to tell at execution whether the slot still holds the same
 * snapshot.
 */
interface PreviewedCheckpoint {
  readonly slotId: ProfileCheckpointSlotId
  readonly snapshotId: string
  readonly capturedAt: string
}

export class DesktopStartupRecoveryController {
  readonly #options: DesktopStartupRecoveryControllerOptions
  readonly #uninstalls: Previews<string>
  readonly #restores: Previews<PreviewedCheckpoint>
  /** As of the last snapshot, so a package that leaves and returns gets a new id. */
  #bundles: DesktopStartupRecoverySnapshot['bundles'] = []
  /**
   * Shared by uninstalls and restores, so the two kinds exclude each other as well.
   */
  #executing = false
  /**
   * Goes from false to true once, and from then on the generation check fails.
   */
  #disposed = false

  constructor(options: DesktopStartupRecoveryControllerOptions) {
    const { pluginState, generationId, now = Date.now } = options
    assertDesktopProfileName(pluginState.profileName)
    if (!GENERATION_ID.test(generationId)) throw desktopError('invalid startup recovery generation id')
    assertAbsolutePath(pluginState.homeDir, 'startup recovery Kelmar home', desktopError)
    assertAbsolutePath(pluginState.statePath, 'startup recovery plugin state path', desktopError)
    this.#options = options
    this.#uninstalls = new Previews(now)
    this.#restores = new Previews(now)
  }

  snapshot(): Promise<DesktopStartupRecoverySnapshot> {
    return this.#read(() => {
      const inventory = this.#inventory()
      const checkpoints = this.#slots().map(projectCheckpoint)
      // Ids carry over from the last snapshot by package name. With `a` and `b` listed, then `a`
      // alone, then both, `a` keeps one id throughout while `b` comes back with another. Both
      // reads above happen first, so if either throws, the earlier ids stay usable.
      const ids = new Map(this.#bundles.map(({ packageName, bundleId }) => [packageName, bundleId]))
      this.#bundles = inventory.map((bundle) =>
        projectBundle(bundle, ids.get(bundle.packageName) ?? opaqueId('bundle', 24)),
      )
      return { profileName: this.#options.pluginState.profileName, bundles: this.#bundles, checkpoints }
    })
  }

  previewUninstall(bundleId: string): Promise<DesktopStartupRecoveryUninstallPreview> {
    return this.#read(() => {
      // Ids are resolved against the last snapshot alone: before the first one, or once a later
      // one lacks the package, nothing is found and the target is invalid.
      const packageName = this.#bundles.find((bundle) => bundle.bundleId === bundleId)?.packageName
      if (!packageName) throw new ControllerError('invalid-target')
      // Asks the current inventory, since the snapshot that gave out the id may be out of date.
      this.#assertUninstallable(packageName)
      return { ...this.#uninstalls.issue('uninstall', packageName), packageName }
    })
  }

  executeUninstall(previewId: string): Promise<DesktopStartupRecoveryUninstallResult> {
    return this.#execute(this.#uninstalls, 'uninstall', previewId, 'plugin-change', async (packageName) => {
      // Repeats the check of the preview, because the profile may have changed while the user was
      // deciding.
      this.#assertUninstallable(packageName)
      await this.#options.uninstallPlugin(packageName)
      // Reads afresh, which also checks the generation again: if another profile was selected
      // during the command, this throws rather than reporting on the wrong one.
      if (this.#listed(packageName)) {
        throw new ControllerError(
          'operation-failed',
          'The Tovu plugin command completed, but the plugin remains in the current Profile.',
        )
      }
      return { action: 'uninstall', packageName }
    })
  }

  previewCheckpointRestore(
    slotId: ProfileCheckpointSlotId,
  ): Promise<DesktopStartupRecoveryCheckpointPreview> {
    return this.#read(() => {
      const { snapshotId, capturedAt } = this.#filledSlot(slotId).manifest
      return { ...this.#restores.issue('restore', { slotId, snapshotId, capturedAt }), slotId, capturedAt }
    })
  }

  executeCheckpointRestore(previewId: string): Promise<DesktopStartupRecoveryCheckpointResult> {
    return this.#execute(this.#restores, 'restore', previewId, 'checkpoint-restore', async (previewed) => {
      // A slot can be filled again between preview and confirmation. Both values must match what
      // was previewed, or the restore would bring back another snapshot than the one confirmed.
      const { snapshotId, capturedAt } = this.#filledSlot(previewed.slotId).manifest
      if (snapshotId !== previewed.snapshotId || capturedAt !== previewed.capturedAt)
        throw new ControllerError('preview-expired')
      // Nothing is awaited between the comparison and this call, so no other callback of this
      // process can run in between.
      const result = this.#options.checkpoints.restoreSlot(previewed.slotId)
      await this.#completeRestore(result)
      return { action: 'restore-checkpoint', slotId: result.slotId, changedFiles: [...result.changedFiles] }
    })
  }

  openCheckpoint(slotId: ProfileCheckpointSlotId): Promise<void> {
    return this.#read(async () => {
      await this.#options.openCheckpointDirectory(this.#filledSlot(slotId).snapshotDirectory)
      // Opening is asynchronous and the generation may change meanwhile; the call then rejects
      // although the folder was already requested.
      this.#assertCurrentGeneration()
    })
  }

  /**
   * Does not stop an operation that is already awaiting something. An uninstall in that state lets
   * its command finish, then fails at the next generation check.
   */
  dispose(): void {
    this.#disposed = true
    this.#bundles = []
    this.#uninstalls.clear()
    this.#restores.clear()
  }

  /**
   * The check runs inside the `try`, and `await` keeps a rejected operation there too, so both
   * kinds of failure leave through `safeReadError`.
   */
  async #read<T>(operation: () => T | Promise<T>): Promise<T> {
    try {
      this.#assertCurrentGeneration()
      return await operation()
    } catch (cause) {
      throw safeReadError(cause)
    }
  }

  /**
   * Refusals up to the consumed preview are thrown as they are; a failure of the operation itself
   * goes through `safeMutationError` with the stage. No `await` stands between testing
   * `#executing` and setting it, so two calls cannot both get past.
   */
  async #execute<Target, T>(
    previews: Previews<Target>,
    kind: string,
    previewId: string,
    stage: DesktopStartupRecoveryOperationStage,
    operation: (target: Target) => Promise<T>,
  ): Promise<T> {
    this.#assertCurrentGeneration()
    if (!isPreviewId(kind, previewId)) throw new ControllerError('preview-expired')
    // Before the preview is consumed, so that it can still be executed afterwards.
    if (this.#executing) throw new ControllerError('operation-in-progress')
    // Spent before the work begins, so a failed operation needs a new preview.
    const target = previews.consume(previewId)
    if (target === undefined) throw new ControllerError('preview-expired')
    this.#executing = true
    try {
      // Without `await` the `finally` would clear `#executing` while the operation still runs, and
      // the `catch` would miss its rejection.
      return await operation(target)
    } catch (cause) {
      throw safeMutationError(cause, stage)
    } finally {
      this.#executing = false
    }
  }

  /** The store owes the rebuild until it is told otherwise, so after a failure the next restore retries it. */
  async #completeRestore(result: RestoreResult): Promise<void> {
    try {
      // A missing callback leaves nothing to wait for, and the slot is marked complete at once.
      await this.#options.afterCheckpointRestore?.(result)
      this.#options.checkpoints.completeDependencyMaterialization(result.slotId)
    } catch (cause) {
      // A failure while a rebuild was owed names that stage; otherwise the cause goes unchanged to
      // `#execute`, which passes `checkpoint-restore` for it.
      throw result.dependencyMaterializationRequired
        ? safeMutationError(cause, 'dependency-materialization')
        : cause
    }
  }

  /**
   * Tells a package that is not listed, `invalid-target`, from one that is listed but may not be
   * removed, `immutable-target`.
   */
  #assertUninstallable(packageName: string): void {
    const bundle = this.#listed(packageName)
    if (!bundle) throw new ControllerError('invalid-target')
    if (!bundle.uninstallable) throw new ControllerError('immutable-target')
  }

  #listed(packageName: string): DesktopProfileManifestBundle | undefined {
    return this.#inventory().find((bundle) => bundle.packageName === packageName)
  }

  /**
   * Requires both the snapshot and its manifest, so callers can use the manifest without testing
   * it again.
   */
  #filledSlot(slotId: ProfileCheckpointSlotId) {
    const slot = this.#slots().find((candidate) => candidate.slotId === slotId)
    if (!slot?.snapshotExists || !slot.manifest) throw new ControllerError('invalid-target')
    return { manifest: slot.manifest, snapshotDirectory: slot.snapshotDirectory }
  }

  #inventory() {
    return this.#whileCurrent(() => readDesktopProfileBundleInventory(this.#options.pluginState))
  }

  #slots() {
    return this.#whileCurrent(() => this.#options.checkpoints.listSlots())
  }

  /** The selection is a file, which may change at any moment. */
  #whileCurrent<T>(read: () => T): T {
    this.#assertCurrentGeneration()
    const state = read()
    // Anything read while the selection changed is thrown away here instead of being taken for
    // this profile's state.
    this.#assertCurrentGeneration()
    return state
  }

  #assertCurrentGeneration(): void {
    const { pluginState, generationId } = this.#options
    // After disposal `current` is undefined and already fails the first comparison below, so
    // `current.generationId` is not reached. Name and id must both match: the same profile under
    // another id is refused too.
    const current = this.#disposed ? undefined : attempt(() => this.#options.currentGeneration())
    if (current?.profileName !== pluginState.profileName || current.generationId !== generationId)
      throw new ControllerError('generation-changed')
  }
}
