import { mkdir, open } from 'node:fs/promises'
import { dirname, join, parse } from 'node:path'
import type { ImageMediaType } from '@tarnel-ai/tovu-attachment'
import { removeFile } from '../../base/patient-files.ts'
import { errorCode, errorMessage } from '../../contracts/errors.ts'
import { IMAGE_EXTENSIONS } from './media-type.ts'

const LAST_SUFFIX = 99

export function generatedImageFilename(
  time: Date,
  mediaType: ImageMediaType = 'image/png',
  edited = false,
): string {
  const digits = (...numbers: number[]) => numbers.map((number) => String(number).padStart(2, '0')).join('')
  const day = digits(time.getFullYear(), time.getMonth() + 1, time.getDate())
  const clock = digits(time.getHours(), time.getMinutes(), time.getSeconds())
  return `generated-${day}-${clock}${edited ? '-edit' : ''}${IMAGE_EXTENSIONS[mediaType]}`
}

/** Creates the file under this name or the first free numbered one, and returns where. Never overwrites. */
export async function saveUnderFreeName(plainPath: string, bytes: Uint8Array): Promise<string> {
  const failure = (path: string, cause: unknown) =>
    new Error(`出图成功但写文件失败：${path}（${errorMessage(cause)}）。`)
  await mkdir(dirname(plainPath), { recursive: true }).catch((cause) =>
    Promise.reject(failure(plainPath, cause)),
  )

  const { dir, name, ext } = parse(plainPath)
  for (let number = 1; ; number++) {
    const path = number === 1 ? plainPath : join(dir, `${name}-${number}${ext}`)
    try {
      await writeNewFile(path, bytes)
      return path
    } catch (cause) {
      if (errorCode(cause) !== 'EEXIST') throw failure(path, cause)
      if (number === LAST_SUFFIX) throw failure(plainPath, cause)
    }
  }
}

async function writeNewFile(path: string, bytes: Uint8Array): Promise<void> {
  // Outside the guard: when the open fails, for whatever reason, a file of that name is not ours to remove.
  const file = await open(path, 'wx')
  try {
    await file.writeFile(bytes).finally(() => file.close())
  } catch (cause) {
    await removeFile(path).catch(() => {}) // half a picture is worse than none
    throw cause
  }
}
