/*
 * Draws a message box whose variant picks icon and colours together.
 */
import { Info, TriangleAlert } from 'lucide-react'
import type { ComponentPropsWithoutRef } from 'react'
import { classNames } from './class-names.ts'

const VARIANTS = {
  info: { Icon: Info, colours: 'bg-card' },
  destructive: { Icon: TriangleAlert, colours: 'border-destructive/35 bg-destructive/5 text-destructive' },
}

/**
 * title is taken out of the div props and drawn as a heading line; left in the spread, it would
 * become a browser tooltip. The children go inside a paragraph, so they should be text or inline
 * content.
 */
export function Alert({
  variant = 'info',
  title,
  className,
  children,
  ...props
}: ComponentPropsWithoutRef<'div'> & { readonly variant?: keyof typeof VARIANTS }) {
  const { Icon, colours } = VARIANTS[variant]
  return (
    <div
      role="alert"
      className={classNames('flex gap-2.5 rounded-lg border px-3 py-2.5 text-sm', colours, className)}
      {...props}
    >
      <Icon aria-hidden="true" className="mt-0.5 size-4 shrink-0" />
      <div className="min-w-0 space-y-0.5">
        {title && <p className="font-medium">{title}</p>}
        <p className={classNames(variant === 'info' && 'text-muted-foreground')}>{children}</p>
      </div>
    </div>
  )
}
