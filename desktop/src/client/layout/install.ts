/*
 * Publishes a DesktopLayoutState both as the root's panelInfo and as the 'layout' service,
 * refusing if a layout already exists, and has it recheck the selected panel whenever the 'main'
 * slot changes.
 */
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { desktopError } from '../../contracts/errors.ts'
import { provideService } from '../page/service.ts'
import type { DesktopLayoutState } from './state.ts'

/** Makes the state the page's layout. Composition has disabled the framework's own for these modes. */
export function installDesktopLayout(ctx: ClientContext, layout: DesktopLayoutState): void {
  if (ctx.reflect.get('layout'))
    throw desktopError('advanced and extended modes require exclusive layout ownership')
  ctx.effect(() => {
    const removeHook = ctx.slots.provideRoot('panelInfo', {
      getSnapshot: () => layout.getPanelInfo(),
      subscribe: (listener) => layout.subscribe(listener),
    })
    const withdraw = provideService(ctx, 'layout', layout)
    const unsubscribe = ctx.slots.subscribe('main', () => layout.retainMainPanels())
    // The subscription reports later changes only, so a panel that is already gone is dropped
    // here.
    layout.retainMainPanels()
    return () => {
      layout.dispose()
      unsubscribe()
      removeHook()
      withdraw()
    }
  }, 'desktop: layout service')
}
