import { ScrollArea as BaseScrollArea } from '@base-ui/react/scroll-area'
import type { ReactNode } from 'react'
import { classNames } from './class-names.ts'

/** Scrolls without scrollbars: a fading edge shows that there is more, and the keyboard can get in. */
export function ScrollArea({
  className,
  children,
}: {
  readonly className?: string
  readonly children: ReactNode
}) {
  return (
    <BaseScrollArea.Root className={classNames('min-h-0', className)}>
      <BaseScrollArea.Viewport className="size-full rounded-[inherit] [scrollbar-width:none] focus-visible:outline-2 data-overflow-y-end:mask-b-from-[calc(100%-1.5rem)]">
        {children}
      </BaseScrollArea.Viewport>
    </BaseScrollArea.Root>
  )
}
