/*
 * Renders the profile picker as a page without click handlers: switch, create, restart and cancel
 * are links whose addresses are built from an action under PROFILE_SELECTOR_SCHEME. With a state
 * it shows the profile list and a restart link; without one it shows an alert and leaves just the
 * way back. It keeps no React state of its own, so what it shows follows from the props.
 */
import { ArrowLeft, RotateCw } from 'lucide-react'
import { pageAnswerAddress } from '../../contracts/page-answer.ts'
import {
  type DesktopProfileSelectionAction,
  type DesktopProfileSelectionState,
  PROFILE_SELECTOR_SCHEME,
} from '../../contracts/profile-pages.ts'
import type { DesktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { Alert } from '../shared/kit/alert.tsx'
import { classNames } from '../shared/kit/class-names.ts'
import { ScrollArea } from '../shared/kit/scroll-area.tsx'
import { DesktopProfileSelector, profileSelectorLabels } from '../shared/profile-selector.tsx'
import { RecoveryActionFooter, RecoveryActionLink } from '../shared/recovery-actions.tsx'
import { RecoveryNoticeSurface } from '../shared/recovery-notice.tsx'

/**
 * The parameter type ties each link to the selection contract, so an action the contract lacks
 * fails type checking.
 */
const href = (action: DesktopProfileSelectionAction) => pageAnswerAddress(PROFILE_SELECTOR_SCHEME, action)

export function ProfileSelectorApp({
  state,
  copy,
}: {
  /**
   * Undefined when the page was started without a usable state. The reads below guard for that, so
   * the heading, the alert and the back link still render.
   */
  readonly state: DesktopProfileSelectionState | undefined
  readonly copy: DesktopRecoveryCopy
}) {
  // Also without a state: the window has no frame, so there is no other way out.
  const back = (
    <RecoveryActionLink href={href({ action: 'cancel' })} icon={<ArrowLeft />}>
      {copy.back}
    </RecoveryActionLink>
  )
  // Busy dims the whole main element and takes pointer input off it, the back link included.
  return (
    <main
      aria-busy={state?.busy}
      className={classNames(
        'tovuNativeContent flex h-full flex-col gap-4 px-5 pb-5',
        state?.busy && 'pointer-events-none opacity-70',
      )}
    >
      <h1 className="sr-only">{copy.tabs.profiles}</h1>
      {state ? (
        <ScrollArea className="flex-1">
          <DesktopProfileSelector
            profiles={state.profiles}
            labels={profileSelectorLabels(copy)}
            selectHref={(name) => href({ action: 'switch', name })}
            createHref={href({ action: 'create' })}
          />
        </ScrollArea>
      ) : (
        <Alert variant="destructive" className="m-auto">
          {copy.profilesUnavailable}
        </Alert>
      )}
      <RecoveryActionFooter leading={back}>
        {state && (
          <RecoveryActionLink
            href={href({ action: 'restart' })}
            icon={<RotateCw />}
            variant={state.restartReady ? 'default' : 'outline'}
          >
            {copy.restart}
          </RecoveryActionLink>
        )}
      </RecoveryActionFooter>
      <RecoveryNoticeSurface notice={state?.notice} />
    </main>
  )
}
