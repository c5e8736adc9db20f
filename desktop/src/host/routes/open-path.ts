import { stat } from 'node:fs/promises'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isAbsolute, resolve, sep } from 'node:path'
import { isRecord } from '../../contracts/records.ts'
import type { DesktopOpenPathResponse } from '../../contracts/routes.ts'
import { answerJson } from '../../plugin-kit/http/answers.ts'
import { readJsonBody } from '../../plugin-kit/http/body.ts'
import { hasForeignOrigin } from '../../plugin-kit/http/origin.ts'

const MAX_OPEN_PATH_BODY_BYTES = 4096

/** Reveals a folder below the skills root in the file manager. `openDirectory` answers an empty text on success. */
export async function handleDesktopOpenPathRequest(
  request: IncomingMessage,
  response: ServerResponse,
  skillsRoot: string,
  openDirectory: (path: string) => Promise<string>,
): Promise<void> {
  const refuse = (status: number, reason: string) =>
    answerJson(response, status, { opened: false, reason } satisfies DesktopOpenPathResponse)

  if (request.method !== 'POST') return refuse(405, 'method not allowed')
  if (hasForeignOrigin(request)) return refuse(403, 'forbidden')
  const body = await readJsonBody(request, MAX_OPEN_PATH_BODY_BYTES, {}).catch(() => undefined)
  if (body === undefined) return refuse(400, 'invalid JSON request')

  const path = isRecord(body) ? confine(body.path, resolve(skillsRoot)) : undefined
  if (!path) return refuse(400, 'invalid path request')
  const stats = await stat(path).catch(() => undefined)
  if (!stats?.isDirectory()) return refuse(404, 'directory does not exist')

  const failure = await openDirectory(path).catch(() => 'directory could not be opened')
  if (failure) return refuse(500, failure)
  answerJson(response, 200, { opened: true } satisfies DesktopOpenPathResponse)
}

// Only the resolved path is used from here on: as sent, `link/..` would lead to the parent of the link's target.
function confine(path: unknown, root: string): string | undefined {
  if (typeof path !== 'string' || !isAbsolute(path)) return undefined
  const resolved = resolve(path)
  return resolved === root || resolved.startsWith(root + sep) ? resolved : undefined
}
