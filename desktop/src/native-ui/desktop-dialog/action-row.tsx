import { useLayoutEffect, useRef, useState } from 'react'
import type { DesktopDialogPresentation, DesktopDialogState } from '../../contracts/desktop-dialog.ts'
import { Button } from '../shared/kit/button.tsx'

/** The way out of a profile's compatibility warning stands apart from the answers that ignore it. */
function desktopDialogButtonClassName(
  presentation: DesktopDialogPresentation,
  index: number,
): string | undefined {
  return presentation === 'profile-compatibility' && index === 0 ? 'mr-auto' : undefined
}

/**
 * Pinned to the window's bottom edge, with a gap of its height left in the document. Stretching the document
 * to the window instead would make the page ask for the window's own height, and the two would grow for ever.
 */
export function ActionRow({
  state,
  onAnswer,
}: {
  readonly state: DesktopDialogState
  onAnswer(index: number): void
}) {
  const row = useRef<HTMLElement>(null)
  const [height, setHeight] = useState(0)
  useLayoutEffect(() => {
    const element = row.current
    if (!element) return
    const measure = () => setHeight(element.offsetHeight)
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    measure()
    return () => observer.disconnect()
  }, [])

  const { buttons, defaultId, cancelId, presentation } = state
  return (
    <div style={{ height }}>
      <footer
        ref={row}
        className="fixed inset-x-0 bottom-0 flex flex-wrap justify-end gap-2 bg-background px-5 pt-1 pb-5"
      >
        {[...buttons.entries()].map(([index, label]) => (
          <Button
            key={`${index}:${label}`}
            autoFocus={index === defaultId}
            variant={index === defaultId ? 'default' : index === cancelId ? 'outline' : 'secondary'}
            className={desktopDialogButtonClassName(presentation, index)}
            onClick={() => onAnswer(index)}
          >
            {label}
          </Button>
        ))}
      </footer>
    </div>
  )
}
