import { randomUUID } from 'node:crypto'
import { chmod, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'

export interface WriteFileAtomicOptions {
  readonly mode: number
  /** For parent folders that have to be created. */
  readonly dirMode?: number
}

/** Replaces the file in one step and leaves no temporary file behind. Takes no lock. */
export async function writeFileAtomic(
  path: string,
  data: string | Uint8Array,
  options: WriteFileAtomicOptions,
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: options.dirMode })
  const temporary = join(dirname(path), `.${randomUUID()}.tmp`)
  try {
    await writeFile(temporary, data, { flag: 'wx', mode: options.mode, flush: true })
    await chmod(temporary, options.mode)
    await rename(temporary, path)
  } catch (cause) {
    await rm(temporary, { force: true })
    throw cause
  }
}
