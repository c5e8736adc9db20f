/*
 * Tells the user why the recovery page is open. The requested flag splits it: a requested visit
 * gets a neutral sign and an explanation, while a failure gets an amber border, a warning sign,
 * the failed stage and its detail. The profile badges stand apart from that split and appear when
 * their data is there.
 */
import { CircleHelp, TriangleAlert } from 'lucide-react'
import { Badge } from '../shared/kit/badge.tsx'
import { Card, CardDescription, CardTitle } from '../shared/kit/card.tsx'
import { classNames } from '../shared/kit/class-names.ts'
import { CodeBlock, type PanelProps, Sign } from './parts.tsx'

export function ReasonCard({ state, copy }: PanelProps) {
  // The snapshot and the directory are checked separately below, so the directory badge can still
  // show when there is no snapshot to name the profile.
  const { requested, snapshot, profileDirectory } = state
  // shrink-0 keeps the card at its own height while the tabs below take the remaining space. A
  // long failure detail is capped and scrolls inside its block.
  return (
    <Card className={classNames('shrink-0 px-4', !requested && 'border-amber-500/60')}>
      <div className="flex items-start gap-3">
        {requested ? <Sign icon={CircleHelp} /> : <Sign icon={TriangleAlert} tone="warning" />}
        <div className="-mt-0.5 min-w-0 flex-1 space-y-1.5">
          <div className="flex items-center gap-2">
            <CardTitle className="shrink-0">{copy.reason}</CardTitle>
            {snapshot && (
              <Badge className="max-w-52 shrink-0 truncate">{`${copy.currentProfile}: ${snapshot.profileName}`}</Badge>
            )}
            {profileDirectory && (
              <Badge title={profileDirectory} className="truncate select-text">
                {`${copy.currentProfileDirectory}:\u00a0${profileDirectory}`}
              </Badge>
            )}
          </div>
          {requested ? (
            <div>
              <p className="font-medium">{copy.requestedMode}</p>
              <CardDescription>{copy.requestedBody}</CardDescription>
            </div>
          ) : (
            <>
              <CardDescription>{`${copy.failureStage}: ${copy.stageLabels[state.failureStage]}`}</CardDescription>
              <CodeBlock className="max-h-20 overflow-y-auto">{state.failureDetail}</CodeBlock>
            </>
          )}
        </div>
      </div>
    </Card>
  )
}
