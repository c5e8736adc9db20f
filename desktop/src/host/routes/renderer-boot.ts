/*
 * Takes the renderer's boot report over HTTP and hands it to the `report` callback. Method, origin
 * and media type are checked before the body is read, and parseReport then rebuilds the report
 * from known fields only, so extra ones never reach the callback.
 */
import type { IncomingMessage, ServerResponse } from 'node:http'
import { isRecord, isStringList } from '../../contracts/records.ts'
import { RENDERER_BOOT_REPORT_LIMITS as LIMITS } from '../../contracts/routes.ts'
import type { RendererBootReport } from '../../contracts/runtime.ts'
import { answerBare } from '../../plugin-kit/http/answers.ts'
import { hasJsonMediaType, readJsonBody } from '../../plugin-kit/http/body.ts'

/** A report is the only way to mark a start healthy, so only a well-formed one from our own page counts. */
export async function handleRendererBootRequest(
  request: IncomingMessage,
  response: ServerResponse,
  expectedOrigin: string,
  report: (report: RendererBootReport) => void,
): Promise<void> {
  if (request.method !== 'POST') return answerBare(response, 405)
  if (request.headers.origin !== expectedOrigin) return answerBare(response, 403)
  if (!hasJsonMediaType(request)) return answerBare(response, 415)
  // A failed read and a malformed report both end as undefined, and so as the same 400.
  const parsed = await readJsonBody(request, LIMITS.maxBytes).then(parseReport, () => undefined)
  if (!parsed) return answerBare(response, 400)
  // Runs before the 204, so a throw here leaves the success unsent.
  report(parsed)
  answerBare(response, 204)
}

function parseReport(body: unknown): RendererBootReport | undefined {
  if (!isRecord(body)) return undefined
  const { status, plugins, error } = body
  if (status === 'healthy') return { status }
  // The limits are inclusive, and an empty plugin list passes.
  if (status !== 'failed' || !isStringList(plugins) || plugins.length > LIMITS.maxPlugins) return undefined
  if (plugins.some((name) => name.length === 0 || name.length > LIMITS.maxPluginNameLength)) return undefined
  // Leaves the `error` key out altogether when none was sent.
  if (error === undefined) return { status, plugins }
  return typeof error === 'string' && error.length <= LIMITS.maxErrorLength
    ? { status, plugins, error }
    : undefined
}
