// No start counts as healthy until the page has said that all of its plugins loaded.
import type { ClientLoader } from '@tarnel-ai/tovu-web-frontend/types'
import { desktopError, errorMessage } from '../contracts/errors.ts'
import { RENDERER_BOOT_REPORT_PATH } from '../contracts/routes.ts'
import type { RendererBootReport } from '../contracts/runtime.ts'
import type { Fetcher } from './page/fetcher.ts'

export type RendererBootLoader = Pick<ClientLoader, 'await' | 'entries'>

const FIBER_ACTIVE = 2

export async function rendererBootReport(loader: RendererBootLoader): Promise<RendererBootReport> {
  let error: string | undefined
  try {
    await loader.await()
  } catch (cause) {
    error = errorMessage(cause)
  }
  const plugins = [...loader.entries()]
    .filter(({ fiber }) => fiber?.state !== FIBER_ACTIVE)
    .map(({ options }) => options.name)
  if (error !== undefined) return { status: 'failed', plugins, error }
  return plugins.length > 0 ? { status: 'failed', plugins } : { status: 'healthy' }
}

async function post(report: RendererBootReport, request: Fetcher): Promise<void> {
  const response = await request(RENDERER_BOOT_REPORT_PATH, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    cache: 'no-store',
    body: JSON.stringify(report),
  })
  if (!response.ok) throw desktopError(`renderer boot report failed with HTTP ${response.status}`)
}

export async function sendRendererBootReport(
  loader: RendererBootLoader,
  request: Fetcher = fetch,
): Promise<RendererBootReport> {
  const report = await rendererBootReport(loader)
  await post(report, request)
  return report
}

/** Reports once and never again: without a report, the native health gate decides by its deadline. */
export function startRendererBootReporter(loader: RendererBootLoader, request: Fetcher = fetch): () => void {
  let active = true
  // The timer lets our own `apply` return first, so that the report covers this plugin too.
  const timer = setTimeout(async () => {
    try {
      const report = await rendererBootReport(loader)
      if (active) await post(report, request)
    } catch (cause) {
      console.error('tovu-plugin-desktop: failed to report renderer boot health', cause)
    }
  }, 0)
  return () => {
    active = false
    clearTimeout(timer)
  }
}
