/*
 * Draws a small pill label; the variant picks its colours, and other span props pass through, such
 * as the title that shows a full path.
 */
import type { ComponentPropsWithoutRef } from 'react'
import { classNames } from './class-names.ts'

const VARIANTS = {
  secondary: 'bg-secondary',
  success: 'bg-emerald-500/15 text-emerald-800 dark:text-emerald-300',
}

export function Badge({
  variant = 'secondary',
  className,
  ...props
}: ComponentPropsWithoutRef<'span'> & { readonly variant?: keyof typeof VARIANTS }) {
  return (
    <span
      className={classNames(
        'rounded-full px-2.5 py-0.5 text-xs font-medium whitespace-nowrap',
        VARIANTS[variant],
        className,
      )}
      {...props}
    />
  )
}
