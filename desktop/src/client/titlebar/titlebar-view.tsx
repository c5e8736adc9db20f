// The chrome page shows this view too, so nothing below it may import the component kit.
import { DEFAULT_DESKTOP_BRANDING } from '../../contracts/branding.ts'
import type { DesktopClientEnvironment } from '../../contracts/client-environment.ts'
import { DesktopNativeActions, type DesktopNativeActionsApi } from '../native-actions/native-actions.tsx'
import type { DesktopSettingsTranslate } from '../settings/texts.ts'
import { DesktopVersionControl } from './version-control.tsx'

export interface DesktopFrameTitlebarInjected {
  readonly environment: DesktopClientEnvironment
  /**
   * The titlebar needs the native actions plus an update check. The check's result is typed
   * `unknown` because only its settling or rejecting matters to the version control.
   */
  readonly api: DesktopNativeActionsApi & { checkForUpdates(): Promise<unknown> }
}

/**
 * Mode, platform and material go out as data attributes on the header, where selectors can read
 * them. The name shown is the built-in default's, not one from a branding payload.
 * `checkForUpdates` is wrapped in an arrow so that it is still called as a method of `api`.
 */
export function DesktopFrameTitlebarView({
  api,
  environment,
  t,
}: DesktopFrameTitlebarInjected & { readonly t: DesktopSettingsTranslate }) {
  return (
    <header
      className="tovuDesktopFrameTitlebar"
      data-tovu-desktop-frame="titlebar"
      data-mode={environment.mode}
      data-platform={environment.platform}
      data-material={environment.material}
    >
      <div className="tovuDesktopFrameIdentity">
        <span className="tovuDesktopFrameProduct">{DEFAULT_DESKTOP_BRANDING.productName}</span>
        <DesktopVersionControl
          version={environment.version}
          checkForUpdates={() => api.checkForUpdates()}
          t={t}
        />
      </div>
      <div className="tovuDesktopFrameActions">
        <DesktopNativeActions api={api} t={t} placement="titlebar" />
      </div>
    </header>
  )
}
