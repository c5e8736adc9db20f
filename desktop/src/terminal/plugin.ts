/*
 * Adds a tray entry that opens the terminal through the desktop runtime, and refuses Linux before
 * anything is registered. The context owns the registration through an effect, whose returned
 * function removes the entry again.
 */
import type { Context } from '@tarnel-ai/korvel'
import { DESKTOP_PACKAGE_NAME } from '../base/identity.ts'
import { desktopError } from '../contracts/errors.ts'
import type {} from '../plugin-kit/services.ts'
import { desktopTrayLabel } from '../plugin-kit/tray-labels.ts'

export const name = 'desktop-terminal'
export const inject = ['desktopRuntime']

/** Only the tray entry is here. The runtime opens the terminal and shows its failures. */
export function apply(ctx: Context): void {
  const runtime = ctx.desktopRuntime
  if (runtime.platform === 'linux')
    throw desktopError('the packaged terminal is supported on macOS and Windows')
  ctx.effect(() => {
    const registration = runtime.registerTrayItem({
      group: 'tools',
      order: 10,
      // A function, because a plain string would keep the language of the moment of registration.
      label: () => desktopTrayLabel(runtime.locale, 'openTerminal'),
      invoke: () => runtime.openTerminal(),
      native: 'openTerminal',
    })
    return () => registration.dispose()
  }, `${DESKTOP_PACKAGE_NAME}: packaged terminal tray command`)
}
