/*
 * Turns the markers in a window's address into a checked description of the desktop environment. A
 * page with neither mode nor platform gives undefined; once either is there, a missing, unknown or
 * contradictory marker throws. The material is checked last, since what is allowed depends on the
 * platform and on mica support.
 */
import type { DesktopClientEnvironment } from '../contracts/client-environment.ts'
import { desktopError } from '../contracts/errors.ts'
import { DESKTOP_PAGE_MARKERS as MARKERS } from '../contracts/page-markers.ts'
import {
  DESKTOP_PLATFORMS,
  DESKTOP_SHELL_MODES,
  DESKTOP_WINDOW_MATERIALS,
  type DesktopPlatform,
  type DesktopShellMode,
  type DesktopWindowMaterial,
} from '../contracts/presentation.ts'
import { isOneOf } from '../contracts/records.ts'

export type { DesktopClientEnvironment }
export type DesktopClientMode = DesktopShellMode
export type DesktopClientPlatform = DesktopPlatform
export type DesktopClientMaterial = DesktopWindowMaterial

/**
 * Three numbers without leading zeros, then an optional "-" part and an optional "+" part:
 * "2.0.3-beta.1" fits, "02.0.3" does not.
 */
const VERSION = /^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}(?:-[0-9A-Za-z.-]+)?(?:\+[0-9A-Za-z.-]+)?$/
const MAX_VERSION_LENGTH = 64

export function availableMaterials(
  platform: DesktopPlatform,
  micaSupported: boolean,
): DesktopClientMaterial[] {
  if (platform === 'darwin') return ['off', 'transparent']
  return platform === 'win32' && micaSupported ? ['off', 'mica'] : ['off']
}

/** Reads the markers that the Host put into the window's address. An ordinary browser's page has none. */
export function parseDesktopClientEnvironment(search: string): DesktopClientEnvironment | undefined {
  const query = new URLSearchParams(search)
  // JSON keeps a missing marker, shown as null, apart from an empty one, shown as "".
  const refusal = (fault: string, name: string) =>
    desktopError(`${fault} ${name} ${JSON.stringify(query.get(name))}`)
  const choice = <const Choice>(name: string, choices: readonly Choice[]): Choice => {
    const value = query.get(name)
    if (isOneOf(choices, value)) return value
    throw refusal('invalid or missing', name)
  }
  if (!query.has(MARKERS.mode) && !query.has(MARKERS.platform)) return undefined

  const mode = choice(MARKERS.mode, DESKTOP_SHELL_MODES)
  const platform = choice(MARKERS.platform, DESKTOP_PLATFORMS)
  // Acrylic is no longer a material of its own, but an address may still name it.
  const marked = choice(MARKERS.material, [...DESKTOP_WINDOW_MATERIALS, 'acrylic'])
  const material = marked === 'acrylic' ? 'off' : marked

  // A missing version becomes an empty text, which the pattern refuses.
  const version = query.get(MARKERS.version) ?? ''
  if (version.length > MAX_VERSION_LENGTH || !VERSION.test(version))
    throw refusal('invalid or missing', MARKERS.version)

  const mica = query.get(MARKERS.mica)
  // Windows must say "0" or "1". On other platforms the marker must be absent, so even an empty
  // one is refused.
  if (!isOneOf(platform === 'win32' ? ['0', '1'] : [null], mica)) throw refusal('invalid', MARKERS.mica)
  const micaSupported = mica === '1'

  // The retired acrylic reads as `off`, except on macOS, which never had it.
  if (!isOneOf(availableMaterials(platform, micaSupported), platform === 'darwin' ? marked : material))
    throw desktopError('renderer material is incompatible with its mode or platform')
  return { version, mode, platform, material, micaSupported }
}
