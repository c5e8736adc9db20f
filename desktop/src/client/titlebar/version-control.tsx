import { Popover } from '@base-ui/react/popover'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import type { DesktopSettingsTranslate } from '../settings/texts.ts'

export interface DesktopVersionControlProps {
  readonly version: string
  readonly t: DesktopSettingsTranslate
  checkForUpdates(): Promise<unknown>
}

export function DesktopVersionControl({ version, checkForUpdates, t }: DesktopVersionControlProps) {
  const [status, setStatus] = useState<'idle' | 'checking' | 'failed'>('idle')
  const label = `v${version}`

  // The outcome of a check that worked is the native update flow's to show.
  async function check(): Promise<void> {
    setStatus('checking')
    try {
      await checkForUpdates()
      setStatus('idle')
    } catch {
      setStatus('failed')
    }
  }

  // A popover that opens on hover: unlike a preview card, the keyboard can get into it.
  return (
    <Popover.Root>
      <Popover.Trigger
        openOnHover
        delay={150}
        closeDelay={200}
        className="tovuDesktopFrameVersion"
        aria-label={`${t('currentVersion')} ${label}`}
      >
        {label}
      </Popover.Trigger>
      <Popover.Portal>
        {/* The chrome's view is 36 pixels high until this exists, so there is no room to measure yet. */}
        <Popover.Positioner
          className="tovuHoverCardPositioner"
          sideOffset={8}
          collisionAvoidance={{ side: 'none', fallbackAxisSide: 'none' }}
        >
          <Popover.Popup
            className="tovuHoverCardContent tovuDesktopVersionPopover"
            aria-label={t('currentVersion')}
          >
            <div className="tovuDesktopVersionPopoverHeader">
              <span>{t('currentVersion')}</span>
              <strong>{label}</strong>
            </div>
            <button
              type="button"
              className="tovuDesktopVersionCheckButton"
              disabled={status === 'checking'}
              onClick={check}
            >
              <RefreshCw aria-hidden="true" size={13} />
              {t(status === 'checking' ? 'checkingForUpdates' : 'checkForUpdates')}
            </button>
            {status === 'failed' && (
              <p role="alert" className="tovuDesktopVersionCheckError">
                {t('checkForUpdatesError')}
              </p>
            )}
          </Popover.Popup>
        </Popover.Positioner>
      </Popover.Portal>
    </Popover.Root>
  )
}
