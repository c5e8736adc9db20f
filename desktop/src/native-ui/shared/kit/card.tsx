/*
 * Builds the styled pieces of a card from one factory, which fixes each piece's tag and base
 * classes as the module loads; a caller adds its own classes and attributes when it renders one.
 */
import type { ComponentPropsWithoutRef } from 'react'
import { classNames } from './class-names.ts'

function cardPart(Tag: 'div' | 'h2' | 'p', style: string) {
  // Taking className out of the props keeps the spread from overwriting the merged classes.
  return ({ className, ...props }: ComponentPropsWithoutRef<'div'>) => (
    <Tag className={classNames(style, className)} {...props} />
  )
}

export const Card = cardPart(
  'div',
  'flex flex-col gap-4 rounded-xl border bg-card py-4 text-sm text-card-foreground',
)
export const CardHeader = cardPart('div', 'flex flex-col gap-1 px-4')
export const CardTitle = cardPart('h2', 'text-base leading-snug font-semibold')
export const CardDescription = cardPart('p', 'text-muted-foreground')
export const CardContent = cardPart('div', 'px-4')
export const CardFooter = cardPart('div', 'flex items-center gap-2 border-t px-4 pt-4')
