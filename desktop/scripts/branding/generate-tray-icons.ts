// Derives the tray bitmaps from the tray mark.
import sharp from 'sharp'
import { runCommand } from '../command.ts'
import { iconPath, writeIcon } from './icons/files.ts'
import { fitSquare, PNG_OPTIONS, rasterize } from './icons/imaging.ts'
import { checkTrayMark, inBlack, readTrayMark, type TrayMark } from './icons/tray-mark.ts'

/** For macOS, which tints them. */
const TEMPLATE_EDGES = { 'tray-iconTemplate.png': 16, 'tray-iconTemplate@2x.png': 32 }

/** They are called blue whatever the brand colour is. */
const COLORED_EDGES = {
  'tray-icon-blue.png': 16,
  'tray-icon-blue@1.25x.png': 20,
  'tray-icon-blue@1.5x.png': 24,
  'tray-icon-blue@2x.png': 32,
}

/** Keeps only the alpha, since recolouring the text does not reach an embedded bitmap. */
function silhouette(mark: TrayMark): Promise<Buffer> {
  return rasterize(inBlack(mark)).linear([0, 0, 0], [0, 0, 0]).png().toBuffer()
}

function writeBitmaps(image: Buffer, edges: Record<string, number>): Promise<void>[] {
  return Object.entries(edges).map(async ([name, edge]) => {
    writeIcon(iconPath(name), await sharp(image).resize(fitSquare(edge)).png(PNG_OPTIONS).toBuffer())
  })
}

await runCommand(async () => {
  const mark = readTrayMark()
  checkTrayMark('generate-tray-icons', mark)
  const [template, colored] = await Promise.all([silhouette(mark), rasterize(mark.svg).png().toBuffer()])
  await Promise.all([...writeBitmaps(template, TEMPLATE_EDGES), ...writeBitmaps(colored, COLORED_EDGES)])
})
