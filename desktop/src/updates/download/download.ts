/*
 * Downloads an installer to a partial file beside its destination and renames it only after its
 * container and its digest have passed. downloadDesktopUpdate wraps the inner download with a
 * limit on silence, which restarts with each answer and each chunk. The inner function checks the
 * options and clears old partial files before it asks the server, so bad options cost no request.
 * The caller's signal and the silence limit travel as one merged signal, and the wrapper tells
 * them apart again when an error comes out.
 */
import { randomUUID } from 'node:crypto'
import { lstat, readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isRunning } from '../../base/is-running.ts'
import { removeFile, rename } from '../../base/patient-files.ts'
import { examine } from '../../base/state-file.ts'
import { Deadline } from '../../base/timer.ts'
import type {
  DesktopDownloadPlatform,
  DesktopReleaseChannel,
  InstallerDigests,
} from '../../contracts/updates.ts'
import { DESKTOP_RELEASE_CHANNEL_HEADER } from '../channels.ts'
import { desktopInstallerFileName, desktopInstallerUrl } from '../release-source.ts'
import {
  assertDownloadPlatform,
  assertVersionOfChannel,
  INSTALLER_PATIENCE_MS,
  resolveInstallerPath,
} from './artifact.ts'
import { assertInstallerContainer } from './container.ts'
import { invalidOptions, UpdateDownloadError } from './errors.ts'
import {
  discard,
  installerBody,
  requestSecurely,
  type TransferOptions,
  type UpdateArtifactRequest,
  writeInstaller,
} from './transfer.ts'

/** Generous, because a proxy that scans a whole installer sends nothing meanwhile. */
const MAX_SILENCE_MS = 10 * 60_000

/**
 * Matches the partial names that download() builds, such as `.setup.exe.1234.<uuid>.partial`, and
 * captures the process ID 1234. The two must change together, or abandoned files stay.
 */
const ABANDONED = /^\..+\.(?:dmg|exe)\.(\d+)\.[0-9a-f-]{36}\.partial$/i

export const DESKTOP_TARGET_VERSION_HEADER = 'X-TOVU-Desktop-Target-Version'

export interface DownloadDesktopUpdateOptions extends TransferOptions {
  readonly platform: DesktopDownloadPlatform
  readonly version: string
  readonly channel?: DesktopReleaseChannel
  readonly destinationPath: string
  readonly request: UpdateArtifactRequest
  /** From the version's manifest. An installer that is listed there must match. */
  readonly sha256?: InstallerDigests
}

export function desktopDownloadUrl(platform: string, version: string): string | undefined {
  return desktopInstallerUrl(version, platform)
}

/** Gives the installer's path. After a failure, a file that was there is as it was, and no other is left. */
export async function downloadDesktopUpdate(options: DownloadDesktopUpdateOptions): Promise<string> {
  const { signal, request, onProgress } = options
  const silence = new AbortController()
  const deadline = new Deadline()
  const listen = () => deadline.start(MAX_SILENCE_MS, () => silence.abort())
  // Started before the first request, so that a server that never answers is covered too.
  listen()
  try {
    return await download({
      ...options,
      signal: signal ? AbortSignal.any([signal, silence.signal]) : silence.signal,
      // Runs for each redirect as well, because requestSecurely calls this function once per
      // address.
      request: (url, init) => request(url, init).finally(listen),
      onProgress(progress) {
        listen()
        onProgress?.(progress)
      },
    })
  } catch (cause) {
    // Inside download() the silence limit looks like a cancellation, since the signals are merged.
    // It becomes a network failure here, unless the caller has aborted too.
    throw silence.signal.aborted && !signal?.aborted ? networkFailure(cause) : cause
  } finally {
    deadline.cancel()
  }
}

async function download(options: DownloadDesktopUpdateOptions): Promise<string> {
  const { platform, version, channel = 'stable', signal } = options
  assertDownloadPlatform(platform)
  assertVersionOfChannel(version, channel)
  const destination = await checkedDestination(options)
  await removeAbandonedDownloads(dirname(destination))
  const response = await requestInstaller(options, channel)

  // Lies in the destination's own folder, so the final rename stays on one volume. The random part
  // keeps two downloads in one process apart.
  const partial = join(
    dirname(destination),
    `.${basename(destination)}.${process.pid}.${randomUUID()}.partial`,
  )
  try {
    const digest = await writeInstaller(partial, installerBody(response), options)
    signal?.throwIfAborted()
    // Runs after writeInstaller has closed the file, and before the rename, so a sign-in page
    // never replaces a good installer.
    await assertInstallerContainer(partial, platform)
    assertPublishedDigest(digest, options)
    signal?.throwIfAborted()
    await rename(partial, destination, INSTALLER_PATIENCE_MS, signal)
    return destination
  } catch (cause) {
    discard(response.body)
    // Decided before the clean-up below is awaited, so that an abort during it does not relabel an
    // earlier failure.
    const failure = asCancellation(cause, signal) ?? cause
    await removeFile(partial).catch(() => {}) // a later run tries again
    throw failure
  }
}

/** Removes what a process left that was killed, or that a scanner kept from tidying up. */
export async function removeAbandonedDownloads(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const owner = ABANDONED.exec(name)?.[1]
    // A running owner may still be writing, and that includes this process. If another program has
    // since been given the ID, the file stays until a later run.
    if (owner && !isRunning(Number(owner))) await removeFile(join(folder, name)).catch(() => {})
  }
}

async function checkedDestination({
  destinationPath,
  platform,
}: DownloadDesktopUpdateOptions): Promise<string> {
  const destination = resolveInstallerPath(destinationPath, platform)
  // lstat does not follow links, so a link to a folder is refused. A missing folder rejects with
  // the file system's own error.
  if (!(await lstat(dirname(destination))).isDirectory())
    throw invalidOptions('The update destination directory must be a real directory.')
  // Compares with false because a missing file gives undefined, and a first download must pass.
  if (examine(destination)?.isFile() === false)
    throw invalidOptions('The completed update path is not a regular file.')
  return destination
}

async function requestInstaller(
  { platform, version, request, signal }: DownloadDesktopUpdateOptions,
  channel: DesktopReleaseChannel,
): Promise<Response> {
  const url = desktopDownloadUrl(platform, version)
  if (!url) throw invalidOptions(`No ${platform} installer is published for this product.`)
  const headers = { [DESKTOP_RELEASE_CHANNEL_HEADER]: channel, [DESKTOP_TARGET_VERSION_HEADER]: version }
  try {
    // An abort during the checks above ends here, before a request is made.
    signal?.throwIfAborted()
    return await requestSecurely(request, url, { method: 'GET', headers, cache: 'no-store', signal })
  } catch (cause) {
    throw asCancellation(cause, signal) ?? networkFailure(cause)
  }
}

function networkFailure(cause: unknown): UpdateDownloadError {
  return new UpdateDownloadError('network', 'The update installer could not be downloaded.', { cause })
}

function assertPublishedDigest(digest: string, { platform, sha256 }: DownloadDesktopUpdateOptions): void {
  const published = sha256?.[desktopInstallerFileName(platform) ?? '']
  // The computed digest is lower-case hex, so a published one in capitals has to be lowered first.
  if (published !== undefined && published.toLowerCase() !== digest)
    throw new UpdateDownloadError(
      'invalid-artifact',
      'The downloaded file does not match its published SHA-256 digest.',
    )
}

function asCancellation(cause: unknown, signal: AbortSignal | undefined): UpdateDownloadError | undefined {
  // An aborted signal is enough, whatever the cause, since a caller may abort with any reason. An
  // AbortError counts even without an aborted signal.
  if (!signal?.aborted && !(cause instanceof Error && cause.name === 'AbortError')) return undefined
  return new UpdateDownloadError('aborted', 'The update installer download was cancelled.', { cause })
}
