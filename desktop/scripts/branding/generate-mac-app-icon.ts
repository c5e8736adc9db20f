// Derives the macOS icon, whose artwork stands inside a margin as that of every other Dock icon does.
import sharp from 'sharp'
import { runCommand } from '../command.ts'
import { checkDerivation, isCanonicalIcon } from './icons/app-icon.ts'
import { APP_ICON_PATH, iconPath, writeIcon } from './icons/files.ts'
import { fillSquare, PNG_OPTIONS, TRANSPARENT } from './icons/imaging.ts'

export const MAC_APP_ICON_CANVAS_SIZE = 1024
export const MAC_APP_ICON_ARTWORK_SIZE = 824
/**
 * Half the difference on either side: (1024 - 824) / 2 = 100 pixels.
 */
export const MAC_APP_ICON_INSET = (MAC_APP_ICON_CANVAS_SIZE - MAC_APP_ICON_ARTWORK_SIZE) / 2

const COMMAND = 'generate-mac-app-icon'

/**
 * Shrinks the artwork and pads it back to full size, then checks the encoded result before
 * writing, so a failure leaves the old icon in place.
 */
export async function generateMacAppIcon(
  source = APP_ICON_PATH,
  output = iconPath('app-icon-mac.png'),
): Promise<void> {
  const { icc } = await checkDerivation(COMMAND, source, output)
  const inset = MAC_APP_ICON_INSET
  const png = await sharp(source)
    .resize(fillSquare(MAC_APP_ICON_ARTWORK_SIZE))
    .extend({ top: inset, right: inset, bottom: inset, left: inset, background: TRANSPARENT })
    .toColourspace('rgb16')
    .keepIccProfile()
    .png(PNG_OPTIONS)
    .toBuffer()

  const generated = await sharp(png).metadata()
  // Size, alpha and 16 bits must have survived, and the profile must equal the source's byte for
  // byte.
  if (!isCanonicalIcon(generated) || !(icc && generated.icc?.equals(icc))) {
    throw new Error(`${COMMAND}: generated icon did not preserve the source color data`)
  }
  writeIcon(output, png)
}

// An import, such as that of generate-icons, does not start the command.
if (import.meta.main) await runCommand(generateMacAppIcon)
