import { useEffect } from 'react'

/** Hears the news that the page's window sends it. */
export function usePageEvent(name: string, listener: (detail: unknown) => void): void {
  useEffect(() => {
    const forward = (event: Event) => {
      if (event instanceof CustomEvent) listener(event.detail)
    }
    window.addEventListener(name, forward)
    return () => window.removeEventListener(name, forward)
  }, [name, listener])
}
