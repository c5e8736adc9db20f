import { type NativeImage, nativeImage } from 'electron'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopPlatform } from '../../contracts/presentation.ts'
import type { DesktopTrayIcons } from '../../contracts/runtime.ts'

/** The platform answers a missing or broken file with an empty image, not with a failure. */
export function loadIcon(kind: 'application' | 'tray', path: string): NativeImage {
  const image = nativeImage.createFromPath(path)
  if (image.isEmpty()) throw desktopError(`failed to load ${kind} icon ${path}`)
  return image
}

export function prepareTrayIcon(icons: DesktopTrayIcons, platform: DesktopPlatform): NativeImage {
  if (platform !== 'darwin') return loadIcon('tray', icons.bluePath)
  const image = loadIcon('tray', icons.templatePath)
  image.setTemplateImage(true)
  return image
}
