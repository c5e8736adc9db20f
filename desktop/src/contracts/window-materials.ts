/*
 * Turns stored window-material preferences into the material a window gets. Each parser maps an
 * absent value to its platform's default and throws on an unknown one, so bad settings surface
 * early. `effectiveDesktopWindowMaterial` then picks the preference that belongs to the running
 * platform and, on Windows, also checks the system build.
 */
import type { DesktopPlatform, DesktopShellMode, DesktopWindowMaterial } from './presentation.ts'
import { isOneOf } from './records.ts'

export const MACOS_WINDOW_MATERIALS = ['off', 'transparent'] as const
export type MacosWindowMaterial = (typeof MACOS_WINDOW_MATERIALS)[number]

export const WINDOWS_WINDOW_MATERIALS = ['off', 'mica'] as const
export type WindowsWindowMaterial = (typeof WINDOWS_WINDOW_MATERIALS)[number]

/** Acrylic is retired, but settings that still name it must start. */
export type PersistedWindowsWindowMaterial = WindowsWindowMaterial | 'acrylic'

export const DEFAULT_MACOS_WINDOW_MATERIAL: MacosWindowMaterial = 'transparent'
export const DEFAULT_WINDOWS_WINDOW_MATERIAL: WindowsWindowMaterial = 'off'
export const WINDOWS_MICA_MIN_BUILD = 22_621

/**
 * An unknown build counts as unsupported, and the minimum itself is enough: 22621 passes, 22620
 * does not.
 */
export function windowsSupportsSystemBackdrop(build: number | undefined): boolean {
  return build !== undefined && build >= WINDOWS_MICA_MIN_BUILD
}

export const windowsSupportsMica = windowsSupportsSystemBackdrop

export function parseMacosWindowMaterial(value: unknown): MacosWindowMaterial {
  if (value === undefined) return DEFAULT_MACOS_WINDOW_MATERIAL
  if (isOneOf(MACOS_WINDOW_MATERIALS, value)) return value
  throw new Error('tovu-desktop.macosMaterial must be "off" or "transparent"')
}

export function parseWindowsWindowMaterial(value: unknown): WindowsWindowMaterial {
  if (value === undefined) return DEFAULT_WINDOWS_WINDOW_MATERIAL
  // Must come before the list check, because `acrylic` is not in `WINDOWS_WINDOW_MATERIALS` and
  // would otherwise end in the error below.
  if (value === 'acrylic') return 'off'
  if (isOneOf(WINDOWS_WINDOW_MATERIALS, value)) return value
  throw new Error('tovu-desktop.windowsMaterial must be "off" or "mica"')
}

/** The material that a window really gets. It is the same in every presentation mode. */
export function effectiveDesktopWindowMaterial(
  _mode: DesktopShellMode,
  platform: DesktopPlatform,
  macosMaterial: MacosWindowMaterial,
  windowsMaterial: PersistedWindowsWindowMaterial,
  windowsBuild: number | undefined,
): DesktopWindowMaterial {
  if (platform === 'darwin') return macosMaterial
  // An unparsed `acrylic`, a build that is too old and any other platform all end as `off`.
  return platform === 'win32' && windowsMaterial === 'mica' && windowsSupportsMica(windowsBuild)
    ? 'mica'
    : 'off'
}

/** Behind the page of a window that has no material. */
export const WINDOW_BACKGROUND = '#202124'
