/*
 * Wraps Base UI's input in the shared field look and hands the other attributes through, so a form
 * can use it like a native input.
 */
import { Input as BaseInput } from '@base-ui/react/input'
import { type ComponentPropsWithoutRef, forwardRef } from 'react'
import { classNames } from './class-names.ts'

/**
 * The ref is forwarded so that a caller can focus the field, as the login form does with its
 * password.
 */
export const Input = forwardRef<HTMLInputElement, ComponentPropsWithoutRef<'input'>>(
  ({ className, ...props }, ref) => (
    <BaseInput
      ref={ref}
      className={classNames(
        'h-8 w-full min-w-0 rounded-md border border-input bg-transparent px-2.5 text-sm outline-none',
        'placeholder:text-muted-foreground/70 focus-visible:border-ring focus-visible:ring-3 focus-visible:ring-ring/30',
        'disabled:opacity-50 aria-invalid:border-destructive aria-invalid:ring-destructive/20',
        className,
      )}
      {...props}
    />
  ),
)
