// For a rebrand: installs a new application image and tray mark, and derives every other image from them.
//   generate-icons                                      from metadata/branding.json
//   generate-icons <image> [--tray-svg <tray mark>]
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sha256 } from '../../src/base/sha256.ts'
import { runChild, runCommand } from '../command.ts'
import { generateMacAppIcon } from './generate-mac-app-icon.ts'
import { generateWindowsAppIcon, loadSmallFrameArtwork } from './generate-windows-app-icon.ts'
import { normalizeAppIconSource } from './icons/app-icon.ts'
import { APP_ICON_PATH, CLIENT_MARK_PATH, TRAY_MARK_PATH, writeIcon } from './icons/files.ts'
import { fitSquare, PNG_OPTIONS, rasterize } from './icons/imaging.ts'
import { chooseIconInputs } from './icons/inputs.ts'
import { readNewTrayMark, readTrayMark, type TrayMark } from './icons/tray-mark.ts'

function existing(role: string, path: string): string {
  if (!existsSync(path)) throw new Error(`generate-icons: ${role} source not found: ${path}`)
  return path
}

function installTraySource(mark: TrayMark, traySvgPath: string): void {
  writeIcon(TRAY_MARK_PATH, Buffer.from(mark.svg))
  console.log(`generate-icons: tray-icon.svg ← ${traySvgPath} (color ${mark.color})`)
}

/** What the rail, the sign-in cover and an empty conversation show. The client lays it out as 63 by 50. */
function renderClientMark({ svg }: TrayMark): Promise<Buffer> {
  return rasterize(svg)
    .resize({ ...fitSquare(50), width: 63 })
    .png(PNG_OPTIONS)
    .toBuffer()
}

await runCommand(async () => {
  const { appIconPath, traySvgPath, trayColor } = chooseIconInputs(process.argv.slice(2))

  // Both sources are rendered before the first write, so that a bad one leaves the old brand whole.
  const icon = await normalizeAppIconSource(existing('app icon', appIconPath))
  const mark = traySvgPath ? readNewTrayMark(existing('tray icon', traySvgPath), trayColor) : readTrayMark()
  await loadSmallFrameArtwork(mark)
  const clientMark = await renderClientMark(mark)

  writeIcon(APP_ICON_PATH, icon.png)
  console.log(`generate-icons: app-icon source ← ${appIconPath} (${icon.origin})`)
  if (traySvgPath) installTraySource(mark, traySvgPath)

  writeIcon(CLIENT_MARK_PATH, clientMark)
  await generateMacAppIcon()
  await generateWindowsAppIcon(undefined, undefined, mark)
  await runChild(process.execPath, [join(import.meta.dirname, 'generate-tray-icons.ts')], {
    env: { ...process.env, DESKTOP_TRAY_BRAND_COLOR: mark.color },
  })
  console.log('generate-icons: all artifacts regenerated (app-icon-mac.png, app-icon.ico, tray bitmaps)')
  console.log(sha256(icon.png))
})
