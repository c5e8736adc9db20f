import type { KeyboardEvent } from 'react'

/** The Enter that picks a candidate in an input method belongs to the input method. */
export function onEnter(action: () => void): (event: KeyboardEvent) => void {
  return (event) => {
    if (event.key === 'Enter' && !event.nativeEvent.isComposing) action()
  }
}
