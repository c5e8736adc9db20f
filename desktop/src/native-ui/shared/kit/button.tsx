/*
 * Wraps the Base UI button in the shared look, with the class list in a function of its own so
 * that links can use it without being buttons.
 */
import { Button as BaseButton } from '@base-ui/react/button'
import type { ComponentPropsWithoutRef } from 'react'
import { classNames } from './class-names.ts'

/**
 * Each variant sets a border colour because the shared classes give every button a border. A
 * transparent one keeps filled buttons the same size as outlined ones.
 */
const VARIANTS = {
  default: 'border-transparent bg-primary text-primary-foreground hover:bg-primary/85',
  outline: 'border-input bg-transparent hover:bg-muted',
  secondary: 'border-transparent bg-secondary text-secondary-foreground hover:bg-secondary/70',
  destructive: 'border-transparent bg-destructive text-destructive-foreground hover:bg-destructive/85',
}

export type ButtonVariant = keyof typeof VARIANTS

/** Also for links that look like buttons. */
export function buttonClassName(variant: ButtonVariant, className?: string): string {
  return classNames(
    'inline-flex h-8 min-w-18 shrink-0 cursor-default items-center justify-center gap-1.5 rounded-md border px-3',
    'text-sm font-medium whitespace-nowrap transition-colors select-none [&_svg]:size-4 [&_svg]:shrink-0',
    'focus-visible:outline-2 focus-visible:outline-offset-2 disabled:pointer-events-none disabled:opacity-50',
    VARIANTS[variant],
    className,
  )
}

export function Button({
  variant = 'default',
  className,
  ...props
}: ComponentPropsWithoutRef<'button'> & { readonly variant?: ButtonVariant }) {
  // className is already taken out of props, so the spread does not overwrite the combined
  // classes.
  return <BaseButton className={buttonClassName(variant, className)} {...props} />
}
