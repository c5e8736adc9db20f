export { boot } from './boot.ts'
export { type FailLoudProcess, installFailLoud } from './fail-loud.ts'
export { loadLayeredEnv } from './layered-env.ts'
export { healProfilesModuleFallback } from './module-fallback.ts'
export { composeEntries, loadOptionalPatches, loadOverlayPatches, stringifyRows } from './patches.ts'
export {
  DEFAULT_PROFILE_PATCH_RELOAD,
  initProfile,
  PROFILE_PATCH_FILENAME,
  PROFILE_TEMPLATES,
  type Profile,
  type ProfileLayer,
  type ProfileManifest,
  type ProfilePatchReload,
  type ProfileTemplate,
  readProfileManifest,
  resolveProfileDir,
  writeProfileManifest,
} from './profiles.ts'
