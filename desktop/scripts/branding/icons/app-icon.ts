// The canonical application icon: how any image becomes it, and what its derivations ask of it.
import { resolve } from 'node:path'
import sharp, { type Metadata } from 'sharp'
import { errorMessage } from '../../../src/contracts/errors.ts'
import { fitSquare, PNG_OPTIONS } from './imaging.ts'

export const SOURCE_CANVAS_SIZE = 1024
export const CORNER_RADIUS_RATIO = 115 / 512
const VECTOR_DENSITY = 384
/** A vector image of more user units is rasterised less densely, within the library's limit of 2^28 pixels. */
const MOST_UNITS_AT_FULL_DENSITY = 3071

export interface NormalizedAppIcon {
  readonly png: Buffer
  /** The format and size of the image that it was made from. */
  readonly origin: string
}

export function isCanonicalIcon({ format, width, height, channels, depth, icc }: Metadata): boolean {
  const isSquare = width === SOURCE_CANVAS_SIZE && height === SOURCE_CANVAS_SIZE
  return format === 'png' && isSquare && channels === 4 && depth === 'ushort' && icc !== undefined
}

export async function normalizeAppIconSource(sourcePath: string): Promise<NormalizedAppIcon> {
  const open = (density?: number) => sharp(sourcePath, { failOn: 'warning', pages: 1, density })
  const unreadable = (cause: unknown): never => {
    throw new Error(`generate-icons: unreadable image: ${sourcePath} (${errorMessage(cause)})`, { cause })
  }
  const { format, width, height, icc } = await open().metadata().catch(unreadable)
  const density = VECTOR_DENSITY * Math.min(1, MOST_UNITS_AT_FULL_DENSITY / Math.max(width, height))
  const pass = open(format === 'svg' ? density : undefined)
  // Without this, an image of 16 bits keeps its profile's numbers and loses the profile.
  if (icc) pass.withIccProfile('srgb')
  // In passes of their own, since one pipeline would composite before it pads and convert colours last.
  const square = await pass
    .ensureAlpha()
    .resize(fitSquare(SOURCE_CANVAS_SIZE))
    .png()
    .toBuffer()
    .catch(unreadable)
  const rounded = await sharp(square)
    .composite([{ input: roundedSquare(), blend: 'dest-in' }])
    .toBuffer()
  const png = await sharp(rounded).toColourspace('rgb16').withIccProfile('srgb').png(PNG_OPTIONS).toBuffer()

  if (!isCanonicalIcon(await sharp(png).metadata())) {
    throw new Error('generate-icons: normalized source failed the canonical contract')
  }
  return { png, origin: `${format} ${width}x${height}` }
}

/** What a derivation checks before it renders anything. Its messages carry the name of its command. */
export async function checkDerivation(command: string, source: string, output: string): Promise<Metadata> {
  if (resolve(source) === resolve(output)) {
    throw new Error(`${command}: output must not overwrite the source icon`)
  }
  const metadata = await sharp(source).metadata()
  if (!isCanonicalIcon(metadata)) {
    throw new Error(`${command}: source must be a 1024x1024 RGBA16 PNG with an ICC profile`)
  }
  return metadata
}

function roundedSquare(): Buffer {
  const size = `width="${SOURCE_CANVAS_SIZE}" height="${SOURCE_CANVAS_SIZE}"`
  const radius = SOURCE_CANVAS_SIZE * CORNER_RADIUS_RATIO
  return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${size}><rect ${size} rx="${radius}"/></svg>`)
}
