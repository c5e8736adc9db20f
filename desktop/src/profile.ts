export { DESKTOP_PROFILE_NAME } from './profiles/catalog/profile-name.ts'
export { desktopBundleList, ensureDesktopProfile } from './profiles/composition/desktop-profile.ts'
export { loadDesktopMachinePatches } from './profiles/composition/machine-patch.ts'
export {
  healDesktopProfileModuleFallback,
  removeObsoleteDesktopSharedModuleFallback,
} from './profiles/composition/module-fallback.ts'
export { DESKTOP_PROFILE_ROOT, prepareDesktopProfile } from './profiles/composition/prepare.ts'
export type {
  DesktopProfileManifest,
  DesktopProfilePreparationHooks,
  PreparedDesktopProfile,
  SkippedOptionalEntry,
} from './profiles/composition/prepared-profile.ts'
export { deploymentPresetRoot } from './profiles/composition/preset-root.ts'
export {
  type DesktopStartupSettings,
  desktopShellModeFromSettings,
  desktopStartupSettingsFromSettings,
  parseDesktopPort,
  parseDesktopShellMode,
  readDesktopShellMode,
  readDesktopStartupSettings,
} from './profiles/composition/startup-settings.ts'
export { desktopInstallAnchor } from './profiles/resolution/installation.ts'
