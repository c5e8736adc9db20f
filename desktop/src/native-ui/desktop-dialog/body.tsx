/*
 * Supplies the parts of a dialog that lie between its heading and its buttons: the tone icon, the
 * detail, the advisory and the download progress. The element ids tie them to the dialog: `detail`
 * and `advisory` describe it, and the progress bar takes its name from the dialog's `message`.
 * `Detail` and `Download` both use the id `detail`, so only one of them may be on the page at a
 * time.
 */
import { Progress } from '@base-ui/react/progress'
import { CircleAlert, CircleQuestionMark, Info, TriangleAlert } from 'lucide-react'
import type {
  DesktopDialogPresentation,
  DesktopDialogProgress,
  DesktopDialogType,
} from '../../contracts/desktop-dialog.ts'
import { ScrollArea } from '../shared/kit/scroll-area.tsx'
import { desktopDialogProgressPercent, desktopDialogProgressText } from './progress.ts'

const TONES = {
  none: { Icon: Info, colour: 'text-muted-foreground' },
  info: { Icon: Info, colour: 'text-muted-foreground' },
  question: { Icon: CircleQuestionMark, colour: 'text-muted-foreground' },
  warning: { Icon: TriangleAlert, colour: 'text-amber-500' },
  error: { Icon: CircleAlert, colour: 'text-destructive' },
}

export function desktopDialogShowsToneIcon(presentation: DesktopDialogPresentation): boolean {
  return presentation !== 'profile-compatibility'
}

export function DesktopDialogToneIcon({ type }: { readonly type: DesktopDialogType }) {
  const { Icon, colour } = TONES[type]
  return <Icon aria-hidden="true" className={`size-6 shrink-0 ${colour}`} />
}

export function Detail({
  text,
  presentation,
}: {
  readonly text: string
  readonly presentation: DesktopDialogPresentation
}) {
  // A diagnostic keeps its line breaks in a fixed-width font, and allows selection, which the
  // dialog turns off for everything else.
  if (presentation === 'diagnostic') {
    return (
      <ScrollArea className="mt-1 h-64 rounded-lg border bg-muted">
        <pre id="detail" className="p-3 font-mono text-xs/5 wrap-anywhere whitespace-pre-wrap select-text">
          {text}
        </pre>
      </ScrollArea>
    )
  }
  const paragraph = (
    <p id="detail" className="text-[13px]/[18.5px] wrap-anywhere whitespace-pre-wrap text-muted-foreground">
      {text}
    </p>
  )
  // The compatibility warning is laid out at full length and lets the page grow; other details
  // scroll within a fixed height, however long they are.
  return presentation === 'profile-compatibility' ? (
    paragraph
  ) : (
    <ScrollArea className="h-28">{paragraph}</ScrollArea>
  )
}

export function desktopDialogAdvisoryLines(advisory: string): string[] {
  // Blank lines survive as empty strings: `a\n\nb` gives `a`, an empty string and `b`. The
  // paragraph's minimum height then keeps the gap visible.
  return advisory.split('\n')
}

export function Advisory({ text }: { readonly text: string }) {
  return (
    <div
      id="advisory"
      className="mt-1 rounded-lg border border-amber-500/50 bg-amber-500/10 px-3 py-2.5 text-[13px]/5 text-amber-900 dark:text-amber-200"
    >
      {[...desktopDialogAdvisoryLines(text).entries()].map(([position, line]) => (
        <p key={position} className="min-h-5">
          {line}
        </p>
      ))}
    </div>
  )
}

export function Download({
  progress: { received, total, detail },
}: {
  readonly progress: DesktopDialogProgress
}) {
  // An unknown size gives no percentage, and `null` is what makes the progress bar indeterminate.
  // The detail's paragraph stays, with a minimum height, even when it has no text, so the layout
  // does not jump as details come and go.
  return (
    <>
      <Progress.Root aria-labelledby="message" value={desktopDialogProgressPercent(received, total) ?? null}>
        <Progress.Track className="mt-2 h-2 overflow-hidden rounded-full bg-secondary">
          <Progress.Indicator className="h-full rounded-full bg-primary transition-[width] duration-150 data-indeterminate:w-1/3 data-indeterminate:animate-pulse" />
        </Progress.Track>
      </Progress.Root>
      <p className="text-xs text-muted-foreground tabular-nums">
        {desktopDialogProgressText(received, total)}
      </p>
      <p id="detail" className="min-h-5 text-[13px] text-muted-foreground">
        {detail}
      </p>
    </>
  )
}
