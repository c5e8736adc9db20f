import type { Context } from '@tarnel-ai/korvel'
import { DESKTOP_PACKAGE_NAME } from '../base/identity.ts'
import type {} from '../plugin-kit/services.ts'
import { desktopTrayLabel } from '../plugin-kit/tray-labels.ts'

export const name = 'desktop-diagnostics'
export const inject = ['desktopRuntime']

/** Only the tray entry is here. The runtime confirms, exports and shows the archive or the failure. */
export function apply(ctx: Context): void {
  const runtime = ctx.desktopRuntime
  ctx.effect(() => {
    const registration = runtime.registerTrayItem({
      group: 'tools',
      order: 20,
      label: () => desktopTrayLabel(runtime.locale, 'exportDiagnostics'),
      invoke: () => runtime.exportDiagnostics(),
      native: 'exportDiagnostics',
    })
    return () => registration.dispose()
  }, `${DESKTOP_PACKAGE_NAME}: diagnostic export tray command`)
}
