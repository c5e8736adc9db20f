import { ScrollArea as BaseScrollArea } from '@base-ui/react/scroll-area'
import type { ReactNode } from 'react'
import { classNames } from './class-names.ts'

/** Scrolls without scrollbars, and takes the keyboard when its content overflows. */
export function ScrollArea({
  className,
  children,
}: {
  readonly className?: string
  readonly children: ReactNode
}) {
  return (
    <BaseScrollArea.Root className={classNames('min-h-0', className)}>
      <BaseScrollArea.Viewport className="size-full rounded-[inherit] [scrollbar-width:none] focus-visible:outline-2">
        {children}
      </BaseScrollArea.Viewport>
    </BaseScrollArea.Root>
  )
}
