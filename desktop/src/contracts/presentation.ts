export const DESKTOP_PLATFORMS = ['win32', 'darwin', 'linux'] as const
export type DesktopPlatform = (typeof DESKTOP_PLATFORMS)[number]

export const DESKTOP_SHELL_MODES = ['compatibility', 'extended', 'advanced'] as const
export type DesktopShellMode = (typeof DESKTOP_SHELL_MODES)[number]

const DESKTOP_THEME_SOURCES = ['system', 'light', 'dark'] as const
export type DesktopThemeSource = (typeof DESKTOP_THEME_SOURCES)[number]

export const DESKTOP_WINDOW_MATERIALS = ['off', 'transparent', 'mica'] as const
export type DesktopWindowMaterial = (typeof DESKTOP_WINDOW_MATERIALS)[number]

/** The presentation that every normal start on this platform uses. Any other system counts as macOS. */
export function desktopFixedShellMode(platform: string): DesktopShellMode {
  return platform === 'linux' ? 'compatibility' : 'advanced'
}
