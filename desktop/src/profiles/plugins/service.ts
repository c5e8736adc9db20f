/*
 * Switches a profile's plugin bundles on or off in two steps: a preview that names the bundle,
 * then one execution that spends the preview. The opaque ids from list() are what a preview takes,
 * and the preview's id is in turn what the execution takes. Inventory and disabled state are read
 * again on each call; memory holds only the bundle ids, the open previews and two flags. After the
 * context's cleanup, calls throw or reject.
 */
import { type Context, Service } from '@tarnel-ai/korvel'
import { assertAbsolutePath } from '../../base/absolute-path.ts'
import { isPreviewId, opaqueId, Previews } from '../../base/previews.ts'
import { desktopError } from '../../contracts/errors.ts'
import {
  assertSwitchable,
  type BundleAction,
  type DesktopPluginDisableResult,
  type DesktopPluginEnableResult,
  switchBundle,
  targetUnavailable,
} from './bundle-switch.ts'
import { readDesktopDisabledBundles } from './disabled-state.ts'
import { asPluginsError, DesktopPluginsError } from './errors.ts'
import {
  assertStateBootstrap,
  type DesktopPluginStateBootstrap,
  type DesktopProfileManifestBundle,
  readDesktopProfileBundleInventory,
} from './inventory.ts'
import { isSafePackageName } from './package-names.ts'

/**
 * Must fit what opaqueId('bundle', 24) yields in list(); an id of another length would be refused
 * at preview as an unavailable target.
 */
const BUNDLE_ID_PATTERN = /^bundle_[\w-]{32}$/

export interface DesktopPluginsBootstrap extends DesktopPluginStateBootstrap {
  /** The manifest of this installation. */
  readonly installAnchor: string
  readonly now?: () => number
}

export interface DesktopPluginBundle extends DesktopProfileManifestBundle {
  /** Opaque, and valid for this generation only. */
  readonly bundleId: string
}

export interface DesktopPluginDisablePreview {
  readonly previewId: string
  readonly profileName: string
  readonly packageName: string
  readonly expiresAt: string
}
export type DesktopPluginEnablePreview = DesktopPluginDisablePreview

/** List, preview the chosen bundle, ask the user, execute once. The change shows in the next generation. */
export interface DesktopPlugins {
  list(): DesktopPluginBundle[]
  disabledPackageNames(): string[]
  isDisabled(packageName: string): boolean
  previewDisable(bundleId: string): DesktopPluginDisablePreview
  executeDisable(previewId: string): Promise<DesktopPluginDisableResult>
  previewEnable(bundleId: string): DesktopPluginEnablePreview
  executeEnable(previewId: string): Promise<DesktopPluginEnableResult>
}

declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopPlugins: DesktopPlugins
  }
}

/** Not part of the standard boot: a Host plugin that offers bundle management mounts it. */
export class DesktopPluginsService extends Service implements DesktopPlugins {
  private readonly bootstrap: DesktopPluginsBootstrap
  private readonly bundleIds = new Map<string, string>()
  /** Of package names. An id spells its action, and this instance knows only one profile. */
  private readonly previews: Previews<string>
  private disposed = false
  private executing = false

  constructor(ctx: Context, bootstrap: DesktopPluginsBootstrap) {
    assertStateBootstrap(bootstrap)
    assertAbsolutePath(bootstrap.installAnchor, 'desktop plugins install anchor', desktopError)
    super(ctx, 'desktopPlugins')
    this.bootstrap = { ...bootstrap }
    this.previews = new Previews(bootstrap.now ?? Date.now)
    // The outer function sets nothing up and only returns the cleanup. The flag does more than the
    // two clear() calls: a switch already under way asks assertActive() again and sees it.
    ctx.effect(
      () => () => {
        this.disposed = true
        this.bundleIds.clear()
        this.previews.clear()
      },
      'tovu-plugin-desktop: desktop plugins lifetime',
    )
  }

  list(): DesktopPluginBundle[] {
    this.assertActive()
    return readDesktopProfileBundleInventory(this.bootstrap).map((bundle) => {
      // Made once per package and then reused, so that preview() can call list() afresh and still
      // find the id that an earlier list() gave out.
      const bundleId = this.bundleIds.get(bundle.packageName) ?? opaqueId('bundle', 24)
      this.bundleIds.set(bundle.packageName, bundleId)
      return { bundleId, ...bundle }
    })
  }

  disabledPackageNames(): string[] {
    this.assertActive()
    return [...readDesktopDisabledBundles(this.bootstrap.statePath, this.bootstrap.profileName)].sort()
  }

  isDisabled(packageName: string): boolean {
    this.assertActive()
    // A malformed name throws instead of answering false, so no caller can take it for an enabled
    // bundle.
    if (!isSafePackageName(packageName)) {
      throw new DesktopPluginsError('invalid-target', 'The Desktop plugin package name is invalid.')
    }
    return this.disabledPackageNames().includes(packageName)
  }

  previewDisable(bundleId: string): DesktopPluginDisablePreview {
    return this.preview('disable', bundleId)
  }

  executeDisable(previewId: string): Promise<DesktopPluginDisableResult> {
    return this.execute('disable', previewId)
  }

  previewEnable(bundleId: string): DesktopPluginEnablePreview {
    return this.preview('enable', bundleId)
  }

  executeEnable(previewId: string): Promise<DesktopPluginEnableResult> {
    return this.execute('enable', previewId)
  }

  private preview(action: BundleAction, bundleId: string): DesktopPluginDisablePreview {
    this.assertActive()
    if (!BUNDLE_ID_PATTERN.test(bundleId)) throw targetUnavailable()
    // Reads the inventory again, so a bundle that has gone since its id was handed out is
    // undefined here, and assertSwitchable has to refuse it before packageName is taken.
    const bundle = this.list().find((candidate) => candidate.bundleId === bundleId)
    assertSwitchable(action, bundle)

    const { packageName } = bundle
    const { previewId, expiresAt } = this.previews.issue(action, packageName)
    return { previewId, profileName: this.bootstrap.profileName, packageName, expiresAt }
  }

  private async execute(action: BundleAction, previewId: string): Promise<DesktopPluginDisableResult> {
    this.assertActive()
    // An id issued for the other action stops here unspent: a disable preview passed to
    // executeEnable() still works with executeDisable().
    if (!isPreviewId(action, previewId)) throw previewExpired()
    // Tested before consume(), so a call refused as busy keeps its preview and may try again until
    // that expires. No await stands between this test and the setting of the flag, so two calls
    // cannot both pass.
    if (this.executing) {
      throw new DesktopPluginsError('persistence-failed', 'Another Desktop plugin change is already running.')
    }
    // Spent from here on, even if the switch then fails; another try needs a new preview.
    const packageName = this.previews.consume(previewId)
    if (packageName === undefined) throw previewExpired()

    this.executing = true
    // The await in the return is needed: without it a rejection would miss the catch, and the flag
    // would drop while the switch still runs.
    try {
      // Asked again under the lock, since the generation may end while we wait for it.
      return await switchBundle(action, this.bootstrap, packageName, () => this.assertActive())
    } catch (cause) {
      throw asPluginsError(cause)
    } finally {
      this.executing = false
    }
  }

  private assertActive(): void {
    if (this.disposed) throw desktopError('desktopPlugins service disposed')
  }
}

function previewExpired(): DesktopPluginsError {
  return new DesktopPluginsError(
    'preview-expired',
    'The Desktop plugin confirmation expired or was already used.',
  )
}
