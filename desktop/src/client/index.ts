import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { startRendererBootReporter } from './boot-report.ts'
import { parseDesktopClientEnvironment } from './environment.ts'

export const inject = [
  'slots',
  'locale',
  'connection',
  'remote',
  'remote.agentPresets',
  'settingsScope',
  'sessions',
  'theme',
  'uiRenderer',
]

export function apply(ctx: ClientContext): void {
  if (!parseDesktopClientEnvironment(location.search)) return
  ctx.effect(() => startRendererBootReporter(ctx.loader), 'tovu-plugin-desktop: renderer boot health report')
}
