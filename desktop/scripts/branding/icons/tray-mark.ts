// The tray mark is recoloured as text, which a style sheet inside it could override.
import { readFileSync } from 'node:fs'
import { TRAY_MARK_PATH } from './files.ts'

export const BRAND_COLOR = process.env.DESKTOP_TRAY_BRAND_COLOR?.trim() || '#E86A4F'

/** What a new mark carries where the brand colour belongs. */
export const DEFAULT_TRAY_COLOR = '#7BE2A2'

export interface TrayMark {
  readonly svg: string
  /** Spelled exactly as in the text. */
  readonly color: string
}

const STYLE_TAG = /<style/i

export function readTrayMark(): TrayMark {
  return { svg: readFileSync(TRAY_MARK_PATH, 'utf8'), color: BRAND_COLOR }
}

export function readNewTrayMark(path: string, color: string): TrayMark {
  const svg = readFileSync(path, 'utf8')
  if (!svg.includes('<svg') || STYLE_TAG.test(svg)) {
    throw new Error(`generate-icons: tray source must be a plain <svg> document without <style>: ${path}`)
  }
  return { svg: svg.replace(new RegExp(DEFAULT_TRAY_COLOR, 'gi'), color), color }
}

export function checkTrayMark(command: string, { svg, color }: TrayMark): void {
  if (!svg.includes(`fill="${color}"`) || STYLE_TAG.test(svg)) {
    throw new Error(`${command}: tray-icon.svg must use the fixed brand color ${color}`)
  }
}

export function inBlack({ svg, color }: TrayMark): string {
  return svg.replaceAll(color, '#000000')
}
