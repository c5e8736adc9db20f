/*
 * Knows an image only by the size in its PNG header, and decodes no pixels. Anything that does not
 * start like a PNG file becomes an empty image of 0 by 0.
 */
import { readFileSync } from 'node:fs'
import { complete, completeClass, type Subset } from './surface.ts'

/** A PNG file's signature and the start of its header, which goes on with the width and the height. */
const PNG_START = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')

export class NativeImage implements Subset<Electron.NativeImage> {
  readonly #size: Electron.Size
  #template = false

  constructor(bytes: Buffer = Buffer.alloc(0)) {
    // The width is at bytes 16 to 19 and the height at 20 to 23, so reading both from a shorter
    // buffer would throw.
    const isPng = bytes.length >= 24 && bytes.subarray(0, 16).equals(PNG_START)
    this.#size = { width: isPng ? bytes.readUInt32BE(16) : 0, height: isPng ? bytes.readUInt32BE(20) : 0 }
  }

  isEmpty(): boolean {
    return this.#size.width === 0
  }

  getSize(): Electron.Size {
    return { ...this.#size }
  }

  setTemplateImage(option: boolean): void {
    this.#template = option
  }

  isTemplateImage(): boolean {
    return this.#template
  }

  /**
   * `JSON.stringify` calls this, since it cannot see private fields.
   */
  toJSON(): object {
    return { ...this.#size, template: this.#template }
  }
}

completeClass(NativeImage)

export const nativeImage = complete('nativeImage', {
  createEmpty: () => new NativeImage(),
  createFromBuffer: (bytes: Buffer) => new NativeImage(bytes),
  createFromPath(path: string) {
    try {
      return new NativeImage(readFileSync(path))
    } catch {
      // A missing or unreadable file is not an error. Callers find out through `isEmpty()`.
      return new NativeImage()
    }
  },
} satisfies Partial<Record<keyof typeof Electron.NativeImage, unknown>>)
