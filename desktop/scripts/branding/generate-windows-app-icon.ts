// Derives the icon of the Windows executable, installer and uninstaller.
import sharp from 'sharp'
import { runCommand } from '../command.ts'
import { checkDerivation } from './icons/app-icon.ts'
import { APP_ICON_PATH, iconPath, writeIcon } from './icons/files.ts'
import { encodeDibFrame, encodeIco, type IcoFrame } from './icons/ico.ts'
import { fillSquare, PNG_OPTIONS, rasterize } from './icons/imaging.ts'
import { checkTrayMark, inBlack, readTrayMark, type TrayMark } from './icons/tray-mark.ts'

/** The sizes of window chrome, taskbar and file browser, at every density step. */
export const WINDOWS_APP_ICON_SIZES: readonly number[] = Object.freeze([
  16, 20, 24, 28, 30, 32, 36, 40, 48, 60, 64, 72, 80, 96, 128, 256,
])

/** Up to here the full artwork is not recognisable, and the tray mark stands in for it. */
export const SMALL_FRAME_MAX_SIZE = 40

/** Older image loaders, the installer's among them, read no PNG frame of another size. */
const PNG_FRAME_SIZE = 256
const PNG_SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex')
const COMMAND = 'generate-windows-app-icon'

export async function generateWindowsAppIcon(
  source = APP_ICON_PATH,
  output = iconPath('app-icon.ico'),
  mark?: TrayMark,
): Promise<void> {
  await checkDerivation(COMMAND, source, output)
  const small = await loadSmallFrameArtwork(mark ?? readTrayMark())
  const full = await sharp(source).withIccProfile('srgb').png().toBuffer()
  const frames = await Promise.all(
    WINDOWS_APP_ICON_SIZES.map((size) => renderFrame(size <= SMALL_FRAME_MAX_SIZE ? small : full, size)),
  )
  if (frames.at(-1)?.payload.indexOf(PNG_SIGNATURE) !== 0) {
    throw new Error(`${COMMAND}: the 256px frame must use PNG encoding`)
  }
  writeIcon(output, encodeIco(frames))
}

/** The mark in black on a white tile, as a bitmap of one pixel per unit. */
export async function loadSmallFrameArtwork(mark: TrayMark): Promise<Buffer> {
  checkTrayMark(COMMAND, mark)
  const content = inBlack(mark)
    .replace(/^<svg[^>]*>\s*/, '')
    .replace(/<\/svg>\s*$/, '')
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 50 50">
  <rect width="50" height="50" rx="11" fill="#FFFFFF"/>
  <g transform="translate(5 5) scale(0.8)">${content}</g>
</svg>`
  return rasterize(svg).png().toBuffer()
}

async function renderFrame(artwork: Buffer, size: number): Promise<IcoFrame> {
  const image = sharp(artwork).resize(fillSquare(size)).toColourspace('srgb').ensureAlpha()
  if (size <= 96) image.sharpen({ sigma: size <= 32 ? 0.5 : 0.35 })
  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true })
  if (info.width !== size || info.height !== size || info.channels !== 4) {
    throw new Error(`${COMMAND}: failed to render ${size}x${size} RGBA frame`)
  }
  if (size !== PNG_FRAME_SIZE) return { size, payload: encodeDibFrame(data, size) }
  const raw = { width: size, height: size, channels: info.channels }
  return { size, payload: await sharp(data, { raw }).png(PNG_OPTIONS).toBuffer() }
}

if (import.meta.main) await runCommand(generateWindowsAppIcon)
