// On Windows the workspace panel gets the native folder chooser, and a check of the chosen volume.
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isRecord } from '../../contracts/records.ts'
import type {
  DesktopDirectoryPickerResponse,
  DesktopDirectoryValidationResponse,
} from '../../contracts/routes.ts'
import { answerBare, JSON_CONTENT_TYPE } from '../../plugin-kit/http/answers.ts'
import { hasJsonMediaType, readJsonBody } from '../../plugin-kit/http/body.ts'

/**
 * The byte limit handed to readJsonBody, 16 * 1024 = 16384, which bounds a request whose only used
 * field is one path.
 */
const MAX_VALIDATION_BODY_BYTES = 16 * 1024

/**
 * Reads no body. A null from pickDirectory is a normal outcome and goes out as a 200 with `path:
 * null`; only a rejection or a throw becomes a 500.
 */
export async function handleDesktopDirectoryPickerRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  pickDirectory: () => Promise<string | null>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  if (!admit(request, response, expectedOrigin)) return
  try {
    answer(response, 200, { path: await pickDirectory() })
  } catch (cause) {
    // The cause goes to reportError alone, while the page gets a fixed text.
    reportError(cause)
    answer(response, 500, { error: 'native directory picker failed' })
  }
}

export async function handleDesktopDirectoryValidationRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  validateDirectory: (path: string) => Promise<boolean>,
  reportError: (cause: unknown) => void,
): Promise<void> {
  if (!admit(request, response, expectedOrigin)) return
  if (!hasJsonMediaType(request))
    return answer(response, 415, { error: 'content type must be application/json' })

  // A failed read is reported here and leaves no usable body, so the check below answers 400
  // instead of letting the rejection escape.
  const body = await readJsonBody(request, MAX_VALIDATION_BODY_BYTES).catch(reportError)
  // trim only rules out a blank path. The value is passed on as sent, with any outer spaces still
  // in it.
  if (!isRecord(body) || typeof body.path !== 'string' || !body.path.trim())
    return answer(response, 400, { error: 'invalid directory validation request' })

  try {
    // A refused folder is still a 200, with `allowed: false`. A 500 means that the check itself
    // failed.
    answer(response, 200, { allowed: await validateDirectory(body.path) })
  } catch (cause) {
    reportError(cause)
    answer(response, 500, { error: 'directory validation failed' })
  }
}

/**
 * On false the 405 or 403 has already been written, so the caller must return at once. A request
 * without an Origin header is refused too, since undefined never equals the expected string.
 */
function admit(request: IncomingMessage, response: ServerResponse, expectedOrigin: string): boolean {
  if (request.method !== 'POST') answer(response, 405, { error: 'method not allowed' })
  else if (request.headers.origin !== expectedOrigin) answer(response, 403, { error: 'forbidden' })
  else return true
  return false
}

function answer(
  response: ServerResponse,
  status: number,
  body: DesktopDirectoryPickerResponse | DesktopDirectoryValidationResponse | { error: string },
): void {
  answerBare(response, status, JSON.stringify(body), { 'content-type': JSON_CONTENT_TYPE })
}
