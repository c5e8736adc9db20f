// Composes one generation. Later patches win, so the order is the policy:
//   bundles, with the desktop layer right after the Web application
//   the profile's own patch, then the machine-wide patch
//   the Ferrow bridge, if it was asked for and is sound
//   the launcher's projections
import { isIPv4 } from 'node:net'
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import {
  loadOverlayPatches,
  PROFILE_PATCH_FILENAME,
  type ProfileLayer,
  resolveProfileDir,
} from '@tarnel-ai/tovu-app-boot'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { resolveSpec } from '@tarnel-ai/tovu-settings-file'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { packagePath } from '../../base/package-paths.ts'
import { readFileSync } from '../../base/patient-files.ts'
import { replaceFile } from '../../base/state-file.ts'
import { attempt } from '../../contracts/attempt.ts'
import { desktopError } from '../../contracts/errors.ts'
import { WEB_APP_BUNDLE } from '../catalog/bundles.ts'
import { DESKTOP_PROFILE_NAME } from '../catalog/profile-name.ts'
import { readDesktopDisabledBundles } from '../plugins/disabled-state.ts'
import { activeDesktopProfileLayers } from '../plugins/package-names.ts'
import { ensureDesktopProfile } from './desktop-profile.ts'
import { type BridgeDecision, decideBridge, isBridgeLayer, isFrEntry } from './ferrow-bridge.ts'
import { loadRecoveryFilteredProfile, profileManifestUrl } from './layers.ts'
import { loadDesktopMachinePatches, omitUnresolvableOptionalEntries } from './machine-patch.ts'
import { isRemovedMarketEntry, scrubPatches } from './patch-filters.ts'
import type { DesktopProfilePreparationHooks, PreparedDesktopProfile } from './prepared-profile.ts'
import { deploymentPresetRoot } from './preset-root.ts'
import { launcherProjections, settingsRowConfig } from './projections.ts'
import { composeRowIndex } from './rows.ts'
import { readDesktopStartupSettings } from './startup-settings.ts'
import { profileRequiresDependencyMigration, reconcileProfileWorkspace } from './workspace.ts'

export const DESKTOP_PROFILE_ROOT = 'korvel.yml'
/**
 * The root file is compared with this exact text, so one without the final newline is rewritten as
 * well.
 */
const EMPTY_ROOT = '[]\n'

/** Reads everything afresh at each call. Any fault throws, except one of the bridge, which is reported. */
export function prepareDesktopProfile(
  telemetryOptOut: string | undefined = process.env.TOVU_TELEMETRY_DISABLED,
  home: string = resolveTovuHome(),
  platform: NodeJS.Platform = process.platform,
  profileName: string = DESKTOP_PROFILE_NAME,
  disabledStatePath?: string,
  _reserved?: unknown,
  hooks: DesktopProfilePreparationHooks = {},
): PreparedDesktopProfile {
  // Checked before any folder is touched, so a bad address throws while the profile on disk is
  // still unchanged.
  const lanAddresses = lanSnapshot(hooks.lanAddresses ?? [])
  // Only the desktop's own profile goes through `ensureDesktopProfile`. The folder of another name
  // must already exist, or `reconcileProfileWorkspace` throws on it.
  const dir =
    profileName === DESKTOP_PROFILE_NAME ? ensureDesktopProfile(home) : resolveProfileDir(profileName, home)
  // Must run before the migration check, which reads the workspace file. Once corrected, the file
  // no longer shows that the packages were installed under other rules, so the returned flag
  // carries that on.
  const workspaceWritten = reconcileProfileWorkspace(dir)
  const requiresDependencyMigration = profileRequiresDependencyMigration(dir, workspaceWritten, platform)

  const disabled = disabledStatePath
    ? readDesktopDisabledBundles(disabledStatePath, profileName)
    : new Set<string>()
  const frRequested = hooks.frEnabled === true
  // A bridge that fails to load does not throw here. Its failure comes back beside the profile and
  // goes to `decideBridge`.
  const { profile, frFailure } = loadRecoveryFilteredProfile(profileName, dir, disabled, frRequested)
  const rootConfig = join(dir, DESKTOP_PROFILE_ROOT)
  // Only when needed, since a full disk has no room for it.
  if (attempt(() => readFileSync(rootConfig, 'utf8')) !== EMPTY_ROOT) replaceFile(rootConfig, EMPTY_ROOT)

  const bareModuleBaseUrl = profileManifestUrl(dir)
  const bundles = bundlePatches(activeDesktopProfileLayers(profile, disabled))
  const machine = omitUnresolvableOptionalEntries(loadDesktopMachinePatches(home), bareModuleBaseUrl)
  // The order matters: where two patches set the same thing, the machine-wide one beats the
  // profile's, and both beat the bundles.
  const written = [...bundles, ...profile.patches, ...machine.patches]
  // Only the outer scrub's `removed` list is kept. It holds the `isFrEntry` matches, which
  // `decideBridge` receives as conflicts; they leave the ordinary patches even when no bridge was
  // requested.
  const ordinary = scrubPatches(scrubPatches(written, isRemovedMarketEntry).patches, isFrEntry)

  const bridge: BridgeDecision = frRequested
    ? decideBridge({ home, layers: profile.layers, loadFailure: frFailure, conflicting: ordinary.removed })
    : { patches: [] }
  // Appended after the scrub, which would otherwise test the bridge's own patches with `isFrEntry`
  // too.
  const patches = [...ordinary.patches, ...bridge.patches]
  // The projections are computed from these rows, so the index covers the patches before them and
  // is not composed again afterwards.
  const rows = composeRowIndex(patches)

  // The path of the settings document comes from the composed settings row, so a patch can move
  // it. That is why settings are read only after composition.
  const settingsConfig = settingsRowConfig(rows, home)
  const settingsDocument = resolveSpec(settingsConfig).file
  // Must precede the read below: if the document is malformed, that read throws and the caller
  // would never learn the path.
  hooks.onSettingsDocumentResolved?.(settingsDocument)
  const settings = readDesktopStartupSettings(settingsConfig, platform)
  const projections = launcherProjections(rows, {
    home,
    platform,
    settingsConfig,
    settings,
    lanAddresses,
    systemPresetRoot: deploymentPresetRoot({ packagedRoot: hooks.systemPresetRoot }),
    telemetryOptOut,
  })

  // `structuredClone` gives the caller patches that share no objects with the profile, and throws
  // on a function, which could not cross the channel. `frEnabled` reports the outcome rather than
  // the request: a refused bridge yields false together with `frFailure`.
  return {
    homeDir: home,
    profile,
    rootConfig,
    bareModuleBaseUrl,
    patches: structuredClone([...patches, ...projections]),
    skippedOptionalEntries: machine.skipped,
    ...settings,
    lanAddresses,
    settingsDocument,
    frEnabled: bridge.patches.length > 0,
    ...(bridge.failure !== undefined && { frFailure: bridge.failure }),
    requiresDependencyMigration,
  }
}

function lanSnapshot(addresses: readonly string[]): readonly string[] {
  for (const address of addresses) {
    if (!isIPv4(address)) throw desktopError(`LAN address ${JSON.stringify(address)} is not an IPv4 literal`)
  }
  return Object.freeze([...new Set(addresses)])
}

/**
 * Keeps the order of the layers and puts the desktop patches directly behind those of the Web
 * application: layers A, Web, B give A, Web, desktop, B, so B can still override the desktop.
 * Without a Web layer the desktop patches would have no place and vanish silently, hence the
 * throw. Bridge layers are left out because their patches enter only through `decideBridge`.
 */
function bundlePatches(layers: readonly ProfileLayer[]): Patch[] {
  const desktopLayer = loadOverlayPatches(DESKTOP_PACKAGE_NAME, packagePath(PROFILE_PATCH_FILENAME))
  const isWebApp = (layer: ProfileLayer) => layer.packageName === WEB_APP_BUNDLE
  if (!layers.some(isWebApp)) throw desktopError(`desktop profile is missing ${WEB_APP_BUNDLE}`)
  return layers
    .filter((layer) => !isBridgeLayer(layer))
    .flatMap((layer) => (isWebApp(layer) ? [...layer.patches, ...desktopLayer] : layer.patches))
}
