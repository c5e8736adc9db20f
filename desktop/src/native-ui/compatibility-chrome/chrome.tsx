/*
 * Draws the title bar from the state that the bridge supplies and sends the user's choices back
 * over it as commands. State comes in twice over: once as the answer to `state`, and then with
 * each published change. Until the first one arrives, a plain header with the product name stands
 * in. The overlay watches the popups of the rendered view and asks for more or less room over the
 * same bridge.
 */
import { useEffect, useState } from 'react'
import { en, zh } from '../../client/settings/texts.ts'
import { DesktopFrameTitlebarView } from '../../client/titlebar/titlebar-view.tsx'
import { DEFAULT_DESKTOP_BRANDING } from '../../contracts/branding.ts'
import type { DesktopClientEnvironment } from '../../contracts/client-environment.ts'
import type {
  CompatibilityChromeBridge,
  CompatibilityChromeCommand,
  CompatibilityChromeState,
} from '../../contracts/compatibility-chrome.ts'
import { declareLanguage } from '../shared/page-address.ts'
import { installChromeOverlay } from './overlay.ts'

export function CompatibilityChrome({ bridge }: { readonly bridge: CompatibilityChromeBridge }) {
  const [state, setState] = useState<CompatibilityChromeState>()
  // Seen only while there is no state: once one has arrived, a failed expand or collapse shows
  // nothing here.
  const [failed, setFailed] = useState(false)
  // The view's key: building it anew closes whatever popup it had open.
  const [dismissals, setDismissals] = useState(0)

  useEffect(() => {
    const fail = () => setFailed(true)
    const dismiss = () => setDismissals((count) => count + 1)
    // Subscribed before the state is requested, so that a change published in between is not
    // missed.
    const subscriptions = [
      bridge.subscribe(setState),
      bridge.onDismiss(dismiss),
      installChromeOverlay((command) => bridge.invoke(command).catch(fail), dismiss),
    ]
    bridge.invoke('state').then(setState, fail)
    // Removing the overlay also sends `collapse` if a popup was still open.
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe()
    }
  }, [bridge])

  const locale = state?.locale ?? 'en'
  useEffect(() => declareLanguage(locale), [locale])

  if (!state) {
    return (
      <header className="tovuDesktopFrameTitlebar">
        <span className="tovuDesktopFrameProduct">{DEFAULT_DESKTOP_BRANDING.productName}</span>
        {failed && <span role="alert">{en.operationFailed}</span>}
      </header>
    )
  }

  // A failure rejects the promise given to the view, unlike expand and collapse, whose failures
  // are caught above.
  const sender = (command: CompatibilityChromeCommand) => async () => {
    await bridge.invoke(command)
  }
  return (
    <DesktopFrameTitlebarView
      key={dismissals}
      environment={environmentOf(state)}
      t={(key) => (locale === 'zh' ? zh : en)[key]}
      api={{
        openTerminal: sender('terminal'),
        restart: sender('restart'),
        restartToRecovery: sender('restart-recovery'),
        reloadRenderer: sender('reload'),
        toggleDeveloperTools: sender('developer'),
        checkForUpdates: sender('check-for-updates'),
      }}
    />
  )
}

function environmentOf({
  mode,
  platform,
  version,
  material,
}: CompatibilityChromeState): DesktopClientEnvironment {
  // Any material other than `off` becomes the one that suits the platform, while `micaSupported`
  // looks at the reported value. On Windows, `mica` gives `mica` and true; `off` gives `off` and
  // false.
  const translucent = platform === 'darwin' ? 'transparent' : 'mica'
  return {
    mode,
    platform,
    version,
    material: material === 'off' ? 'off' : translucent,
    micaSupported: material === 'mica',
  }
}
