// From the installer's address to a file on disk.
import { createHash } from 'node:crypto'
import { type FileHandle, open } from 'node:fs/promises'
import { MAX_REDIRECTS, redirectLocation } from '../../base/redirects.ts'
import { PRIVATE_FILE_MODE } from '../../base/state-file.ts'
import type { UpdateRequest } from '../../contracts/updates.ts'
import { isSecureReleaseUrl } from '../release-source.ts'
import { UpdateDownloadError } from './errors.ts'

export const MAX_UPDATE_DOWNLOAD_BYTES = 1024 ** 3

/** Must answer a redirect with that redirect when its mode is `manual`, as Node's `fetch` does. */
export type UpdateArtifactRequest = UpdateRequest

export interface UpdateDownloadProgress {
  readonly received: number
  /** Absent when the response declares no size. */
  readonly total?: number
}

export interface InstallerBody {
  readonly stream: ReadableStream<Uint8Array>
  readonly total: number | undefined
}

export interface TransferOptions {
  readonly signal?: AbortSignal
  /** Called after every chunk. */
  readonly onProgress?: (progress: UpdateDownloadProgress) => void
}

const emptyBody = () =>
  new UpdateDownloadError('empty-body', 'The update download service returned an empty body.')
const tooLarge = () =>
  new UpdateDownloadError(
    'response-too-large',
    `The update installer exceeds ${MAX_UPDATE_DOWNLOAD_BYTES} bytes.`,
  )

/** Follows redirects by hand, because a client that follows them does not tell where it has been. */
export async function requestSecurely(
  request: UpdateArtifactRequest,
  address: string,
  init: RequestInit,
): Promise<Response> {
  let url = address
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isSecureReleaseUrl(url)) throw new Error('The update installer must be served over HTTPS.')
    const response = await request(url, { ...init, redirect: 'manual' })
    const location = redirectLocation(response)
    if (location === null) return response
    discard(response.body)
    url = new URL(location, url).href
  }
  throw new Error('The update download was redirected too often.')
}

export function installerBody({ status, headers, body }: Response): InstallerBody {
  if (status !== 200)
    throw new UpdateDownloadError('http-status', `The update download service returned HTTP ${status}.`, {
      status,
    })
  if (!body) throw emptyBody()
  const declared = headers.get('content-length') ?? ''
  const total = /^[1-9]\d*$/.test(declared) ? Number(declared) : undefined
  if (total !== undefined && total > MAX_UPDATE_DOWNLOAD_BYTES) throw tooLarge()
  return { stream: body, total }
}

/** Streams the body into a new private file, and gives its SHA-256 digest in hex. */
export async function writeInstaller(
  path: string,
  { stream, total }: InstallerBody,
  { signal, onProgress }: TransferOptions,
): Promise<string> {
  const hash = createHash('sha256')
  const file = await open(path, 'wx', PRIVATE_FILE_MODE)
  try {
    let received = 0
    for await (const chunk of stream) {
      signal?.throwIfAborted()
      received += chunk.length
      if (received > MAX_UPDATE_DOWNLOAD_BYTES) throw tooLarge()
      await writeAll(file, chunk)
      hash.update(chunk)
      onProgress?.({ received, total })
      signal?.throwIfAborted()
    }
    if (received === 0) throw emptyBody()
    await file.sync()
    return hash.digest('hex')
  } finally {
    await file.close()
  }
}

/** Frees the connection behind a body that nobody is going to read. */
export function discard(body: ReadableStream | null): void {
  body?.cancel().catch(() => {})
}

async function writeAll(file: FileHandle, chunk: Uint8Array): Promise<void> {
  for (let offset = 0; offset < chunk.length; ) {
    const { bytesWritten } = await file.write(chunk, offset)
    if (bytesWritten === 0) throw new Error('The update installer write made no progress.')
    offset += bytesWritten
  }
}
