import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PACKAGE_ROOT } from '../../package-root.ts'

export const iconPath = (name: string) => join(PACKAGE_ROOT, 'build', name)

/** The two sources from which every other image is derived. */
export const APP_ICON_PATH = iconPath('app-icon.png')
export const TRAY_MARK_PATH = iconPath('tray-icon.svg')

/** Lies among the client's sources, because the page carries it inside its bundle. */
export const CLIENT_MARK_PATH = join(PACKAGE_ROOT, 'src', 'client', 'brand', 'mark.png')

/** The images are committed, and every build derives some of them again: one that is current stays untouched. */
export function writeIcon(path: string, content: Buffer): void {
  if (!existsSync(path) || !content.equals(readFileSync(path))) writeFileSync(path, content)
}
