// The settings that all images are made with.
import sharp, { type PngOptions, type ResizeOptions, type Sharp } from 'sharp'

export const TRANSPARENT = { r: 0, g: 0, b: 0, alpha: 0 }

export const PNG_OPTIONS: PngOptions = {
  compressionLevel: 9,
  progressive: false,
  adaptiveFiltering: false,
  palette: false,
}

export function fillSquare(edge: number): ResizeOptions {
  return { width: edge, height: edge, fit: 'fill', kernel: 'lanczos3' }
}

/** Keeps the aspect, and centres the picture on a transparent square. */
export function fitSquare(edge: number): ResizeOptions {
  return { ...fillSquare(edge), fit: 'contain', background: TRANSPARENT }
}

/** At its natural size. */
export function rasterize(svg: string): Sharp {
  return sharp(Buffer.from(svg)).ensureAlpha()
}
