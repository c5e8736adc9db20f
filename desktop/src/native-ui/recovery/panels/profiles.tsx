/*
 * Adapts the shared profile selector to the recovery page by giving it recovery addresses, or
 * shows an alert when there are no profiles to list.
 */
import { Alert } from '../../shared/kit/alert.tsx'
import { DesktopProfileSelector, profileSelectorLabels } from '../../shared/profile-selector.tsx'
import { actionHref, type PanelProps } from '../parts.tsx'

export function ProfilesPanel({ state, copy }: PanelProps) {
  // The token travels as the id of each switch action. Without it selectHref returns the missing
  // token instead of an address.
  const { profiles, profileActionToken: id, profileCreatorAvailable } = state
  if (!profiles) {
    return (
      <Alert variant="destructive" title={copy.profiles}>
        {copy.profilesUnavailable}
      </Alert>
    )
  }
  return (
    <DesktopProfileSelector
      profiles={profiles}
      labels={profileSelectorLabels(copy)}
      selectHref={(name) => id && actionHref({ action: 'switch-profile', id, name })}
      createHref={profileCreatorAvailable && actionHref({ action: 'open-profile-creator' })}
    />
  )
}
