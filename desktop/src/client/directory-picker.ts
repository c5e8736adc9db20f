// On Windows the framework's workspace panel finds the native folder chooser through two page globals.
import { isRecord } from '../contracts/records.ts'
import { DESKTOP_DIRECTORY_PICKER_PATH, DESKTOP_DIRECTORY_VALIDATOR_PATH } from '../contracts/routes.ts'
import { disposeAll } from './page/document.ts'
import type { Fetcher } from './page/fetcher.ts'

/**
 * Both are optional, since a page has them only while a bridge or something else provides them.
 */
export interface DesktopDirectoryPickerWindow {
  __TOVU_DESKTOP_PICK_DIRECTORY__?: () => Promise<string | null>
  __TOVU_DESKTOP_VALIDATE_DIRECTORY__?: (path: string) => Promise<boolean>
}

/**
 * Gives the real `window` the same two optional members, so that it fits as the default target
 * below.
 */
declare global {
  interface Window extends DesktopDirectoryPickerWindow {}
}

const JSON_TYPE = 'application/json'

/** Waits for as long as the chooser stays open; `null` when it was cancelled. */
export async function requestDesktopDirectory(request: Fetcher = fetch): Promise<string | null> {
  const response = await request(DESKTOP_DIRECTORY_PICKER_PATH, {
    method: 'POST',
    headers: { accept: JSON_TYPE },
  })
  if (!response.ok) throw new Error('Tovu Desktop could not open the system folder picker')
  const reply: unknown = await response.json()
  // Only an explicit `null` means cancelled. A reply without `path` reads as undefined and is
  // refused as malformed, so a broken answer is not mistaken for the user's choice.
  if (isRecord(reply) && (reply.path === null || typeof reply.path === 'string')) return reply.path
  throw new Error('Tovu Desktop received an invalid response from the system folder picker')
}

export async function requestDesktopDirectoryValidation(
  path: string,
  request: Fetcher = fetch,
): Promise<boolean> {
  const response = await request(DESKTOP_DIRECTORY_VALIDATOR_PATH, {
    method: 'POST',
    headers: { accept: JSON_TYPE, 'content-type': JSON_TYPE },
    body: JSON.stringify({ path }),
  })
  if (!response.ok) throw new Error('Tovu Desktop could not validate the selected workspace')
  const reply: unknown = await response.json()
  // Takes only a real boolean: a text such as "no" would otherwise pass as true.
  if (isRecord(reply) && typeof reply.allowed === 'boolean') return reply.allowed
  throw new Error('Tovu Desktop received an invalid workspace validation response')
}

/**
 * Publishes both globals and returns one disposer that undoes them, each on its own terms.
 */
export function installDesktopDirectoryPickerBridge(
  target: DesktopDirectoryPickerWindow = window,
  request: Fetcher = fetch,
): () => void {
  function publish<Name extends keyof DesktopDirectoryPickerWindow>(
    name: Name,
    ours: DesktopDirectoryPickerWindow[Name],
  ) {
    const previous = target[name]
    target[name] = ours
    return () => {
      // A value that is no longer ours belongs to someone who came later, so it stays, and the one
      // found earlier is not put back over it.
      if (target[name] !== ours) return
      // Where nothing was found the key is deleted rather than set to undefined, so that an `in`
      // check also sees it gone.
      if (previous) target[name] = previous
      else delete target[name]
    }
  }
  return disposeAll(
    publish('__TOVU_DESKTOP_PICK_DIRECTORY__', () => requestDesktopDirectory(request)),
    publish('__TOVU_DESKTOP_VALIDATE_DIRECTORY__', (path) =>
      requestDesktopDirectoryValidation(path, request),
    ),
  )
}
