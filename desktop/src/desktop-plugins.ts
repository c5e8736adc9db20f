export {
  type DesktopPluginDisableResult,
  type DesktopPluginEnableResult,
  disableDesktopProfileBundle,
  enableDesktopProfileBundle,
} from './profiles/plugins/bundle-switch.ts'
export {
  clearDesktopProfilePluginState,
  readDesktopDisabledBundles,
} from './profiles/plugins/disabled-state.ts'
export { DesktopPluginsError, type DesktopPluginsErrorCode } from './profiles/plugins/errors.ts'
export {
  type DesktopPluginStateBootstrap,
  type DesktopProfileManifestBundle,
  readDesktopProfileBundleInventory,
} from './profiles/plugins/inventory.ts'
export { activeDesktopProfileLayers, desktopPluginBundleMutable } from './profiles/plugins/package-names.ts'
export {
  type DesktopPluginBundle,
  type DesktopPluginDisablePreview,
  type DesktopPluginEnablePreview,
  type DesktopPlugins,
  type DesktopPluginsBootstrap,
  DesktopPluginsService,
} from './profiles/plugins/service.ts'
