/*
 * Shows one dialog and reports the chosen button by navigating to a private address. The initial
 * state comes from the page's address; repaint events replace it, and progress events turn the
 * dialog into a download display. From the first progress event on, the buttons and the Escape key
 * are gone, and nothing in this component brings them back.
 */
import { useEffect, useState } from 'react'
import {
  DESKTOP_DIALOG_PROGRESS_EVENT,
  DESKTOP_DIALOG_REPAINT_EVENT,
  DESKTOP_DIALOG_SCHEME,
  type DesktopDialogProgress,
  type DesktopDialogState,
} from '../../contracts/desktop-dialog.ts'
import { pageAnswerAddress } from '../../contracts/page-answer.ts'
import { isRecord } from '../../contracts/records.ts'
import { classNames } from '../shared/kit/class-names.ts'
import { usePageEvent } from '../shared/use-page-event.ts'
import { ActionRow } from './action-row.tsx'
import { Advisory, DesktopDialogToneIcon, Detail, Download, desktopDialogShowsToneIcon } from './body.tsx'
import { readProgress, repainted } from './state.ts'

/**
 * The address is the whole message: the second button sends the id `1`, and Escape sends
 * `cancelId`.
 */
function answer(index: number): void {
  location.assign(pageAnswerAddress(DESKTOP_DIALOG_SCHEME, { action: 'response', id: String(index) }))
}

export function DesktopDialog({ initial }: { readonly initial: DesktopDialogState }) {
  const [state, setState] = useState(initial)
  const [progress, setProgress] = useState<DesktopDialogProgress>()
  // Laid over `initial` and not over `state`, so the fields of an earlier repaint do not linger.
  usePageEvent(DESKTOP_DIALOG_REPAINT_EVENT, (record) => {
    if (isRecord(record)) setState(repainted(record, initial))
  })
  // A progress record without a message or detail borrows those of the state shown at that moment.
  usePageEvent(DESKTOP_DIALOG_PROGRESS_EVENT, (record) => {
    if (isRecord(record)) setProgress(readProgress(record, state))
  })

  const { type, heading, message, detail, advisory, cancelId, presentation } = state
  const downloading = progress !== undefined
  // Runs again when `cancelId` changes, since a repaint may move the cancel button and the old
  // listener would answer with the old index.
  useEffect(() => {
    if (downloading) return
    const cancel = (event: KeyboardEvent) => {
      if (event.key === 'Escape') answer(cancelId)
    }
    window.addEventListener('keydown', cancel)
    return () => window.removeEventListener('keydown', cancel)
  }, [downloading, cancelId])

  // The description names only the parts that have text, and the attribute is left out when there
  // are none.
  return (
    <main className="tovuNativeContent select-none">
      <section
        role="dialog"
        aria-labelledby="message"
        aria-describedby={classNames(detail && 'detail', advisory && 'advisory') || undefined}
        className="flex gap-3.5 px-5 pb-4"
      >
        {desktopDialogShowsToneIcon(presentation) && <DesktopDialogToneIcon type={type} />}
        <div className="flex min-w-0 flex-1 flex-col gap-2">
          {heading && <p className="-mb-2 text-xs/6 font-medium text-muted-foreground">{heading}</p>}
          <h1 id="message" className="text-base font-semibold wrap-anywhere">
            {progress?.message ?? message}
          </h1>
          {progress ? (
            <Download progress={progress} />
          ) : (
            detail && <Detail text={detail} presentation={presentation} />
          )}
          {advisory && <Advisory text={advisory} />}
        </div>
      </section>
      {!downloading && <ActionRow state={state} onAnswer={answer} />}
    </main>
  )
}
