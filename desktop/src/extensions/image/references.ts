/*
 * Turns the paths given as references into base64 pictures ready for a request. The raw value is
 * first tidied into a list, then the files are read one after another, and the first bad one ends
 * the loading with a sentence that names it.
 */
import { readFile, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { ImageMediaType } from '@tarnel-ai/tovu-attachment'
import { errorMessage } from '../../contracts/errors.ts'
import { imageMediaTypeOf } from './media-type.ts'

/**
 * For each file, before encoding: base64 adds a third, so a file of the full 20 MiB becomes about
 * 28 million characters in the request.
 */
const MAX_REFERENCE_BYTES = 20 * 1024 * 1024

export interface ImageReference {
  readonly mimeType: ImageMediaType
  readonly base64: string
  readonly path?: string
}

export interface LoadedReferences {
  readonly ok: true
  readonly references: readonly ImageReference[]
  readonly paths: readonly string[]
}

export interface FailedReferences {
  readonly ok: false
  readonly message: string
}

/**
 * `[' /a.png', '/a.png', '']` gives `['/a.png']`: a blank or non-string entry becomes an empty
 * list, which `flatMap` drops, and the set keeps the first of equal paths in order.
 */
export function normalizeReferences(reference: string | readonly unknown[] | undefined): string[] {
  const paths = [reference].flat().flatMap((entry) => (typeof entry === 'string' && entry.trim()) || [])
  return [...new Set(paths)]
}

/** One bad file fails them all: without a reference the picture would silently get another subject. */
export async function loadImageReferences(
  given: readonly string[],
): Promise<LoadedReferences | FailedReferences> {
  const paths = given.map((path) => resolve(path))
  const references: ImageReference[] = []
  const failed = (why: string): FailedReferences => ({ ok: false, message: `出图失败：${why}` })
  for (const path of paths) {
    let bytes: Buffer
    try {
      bytes = await readReference(path)
    } catch (cause) {
      return failed(`读不到参考图 ${path}（${errorMessage(cause)}）。reference 要传本机图片文件的路径。`)
    }
    const mimeType = imageMediaTypeOf(bytes)
    if (!mimeType)
      return failed(`参考图不是 PNG/JPEG/WebP/GIF（${bytes.length} 字节，签名不匹配）：${path}。`)
    // GIF has a known signature, so it needs a refusal of its own.
    if (mimeType === 'image/gif')
      return failed(`${mimeType} 不能当参考图（原生接口只收 PNG/JPEG/WebP）：${path}。`)
    references.push({ mimeType, base64: bytes.toString('base64'), path })
  }
  return { ok: true, references, paths }
}

/** The model names the path, and reading a device or a pipe would never end. */
async function readReference(path: string): Promise<Buffer> {
  // `stat` follows links, so a link to an ordinary picture is accepted. The size is checked before
  // any byte is read.
  const stats = await stat(path)
  if (!stats.isFile()) throw new Error('不是普通文件')
  if (stats.size > MAX_REFERENCE_BYTES) throw new Error('文件超过 20 MiB')
  return readFile(path)
}
