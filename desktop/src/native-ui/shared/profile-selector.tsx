/*
 * Renders a card that lists profiles and offers links for switching to another or adding one. It
 * holds no state and handles no clicks: a choice is an address from selectHref or createHref,
 * drawn as a RecoveryActionLink, and following it is what starts the work. profileSelectorLabels
 * maps the recovery texts to the labels, so the card itself fixes no wording.
 */
import { Plus } from 'lucide-react'
import type { DesktopRecoveryCopy } from '../../contracts/recovery-texts.ts'
import { Badge } from './kit/badge.tsx'
import { Card, CardContent, CardDescription, CardFooter, CardHeader, CardTitle } from './kit/card.tsx'
import { RecoveryActionLink } from './recovery-actions.tsx'

export interface DesktopProfileSelectorItem {
  /**
   * Also the React key of its row, so it must be unique in the list.
   */
  readonly name: string
  readonly current: boolean
  readonly selectable: boolean
}

export interface DesktopProfileSelectorLabels {
  readonly title: string
  readonly description: string
  readonly current: string
  readonly select: string
  readonly empty: string
  readonly create: string
}

export interface DesktopProfileSelectorProps {
  readonly profiles: readonly DesktopProfileSelectorItem[]
  readonly labels: DesktopProfileSelectorLabels
  /** Nothing when the profile cannot be chosen just now. */
  selectHref(name: string): string | undefined
  /**
   * Without it the card has no footer.
   */
  readonly createHref?: string
}

export function profileSelectorLabels(copy: DesktopRecoveryCopy): DesktopProfileSelectorLabels {
  return {
    title: copy.profiles,
    description: copy.profilesBody,
    current: copy.currentProfile,
    select: copy.switchProfile,
    empty: copy.profilesEmpty,
    create: copy.addProfile,
  }
}

/**
 * The current profile is no choice even when it is selectable: of desktop (current), broken (not
 * selectable) and work, only work passes.
 */
const isChoice = (profile: DesktopProfileSelectorItem) => profile.selectable && !profile.current

export function DesktopProfileSelector({
  profiles,
  labels,
  selectHref,
  createHref,
}: DesktopProfileSelectorProps) {
  return (
    <Card>
      <CardHeader>
        <CardTitle>{labels.title}</CardTitle>
        <CardDescription>{labels.description}</CardDescription>
      </CardHeader>
      <CardContent>
        <ul className="divide-y">
          {profiles.map((profile) => {
            // False for a profile that is no choice, undefined when selectHref declines; either
            // way the row keeps its name and has no link. The note under the list asks isChoice
            // alone, so a declined address does not bring it up.
            const href = isChoice(profile) && selectHref(profile.name)
            return (
              <li key={profile.name} className="flex min-h-12 items-center justify-between gap-3">
                <span className="truncate font-medium">{profile.name}</span>
                {profile.current && <Badge>{labels.current}</Badge>}
                {href && <RecoveryActionLink href={href}>{labels.select}</RecoveryActionLink>}
              </li>
            )
          })}
        </ul>
        {!profiles.some(isChoice) && <p className="pt-2 text-muted-foreground">{labels.empty}</p>}
      </CardContent>
      {createHref && (
        <CardFooter className="justify-end">
          <RecoveryActionLink href={createHref} icon={<Plus aria-hidden="true" />}>
            {labels.create}
          </RecoveryActionLink>
        </CardFooter>
      )}
    </Card>
  )
}
