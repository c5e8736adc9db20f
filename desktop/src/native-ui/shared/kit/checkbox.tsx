/*
 * Gives Base UI's check box the look of these pages; its checked and disabled styles follow the
 * data attributes that the primitive sets.
 */
import { Checkbox as BaseCheckbox } from '@base-ui/react/checkbox'
import { Check } from 'lucide-react'
import { classNames } from './class-names.ts'

/** Goes inside its label. */
export function Checkbox(props: Pick<BaseCheckbox.Root.Props, 'checked' | 'disabled' | 'onCheckedChange'>) {
  // The spread comes last but cannot replace the classes, since the props' type admits three names
  // and className is not among them.
  return (
    <BaseCheckbox.Root
      className={classNames(
        'flex size-4 shrink-0 items-center justify-center rounded-sm border border-ring text-primary-foreground',
        'focus-visible:outline-2 focus-visible:outline-offset-2',
        'data-checked:border-primary data-checked:bg-primary data-disabled:opacity-50',
      )}
      {...props}
    >
      <BaseCheckbox.Indicator>
        <Check aria-hidden="true" className="size-3" strokeWidth={3} />
      </BaseCheckbox.Indicator>
    </BaseCheckbox.Root>
  )
}
