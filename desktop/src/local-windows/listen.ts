/*
 * Adds a group of typed listeners to an Electron emitter in one call and hands back a single
 * function that removes them, with `refuse` as a ready listener for events that must not take
 * their default course.
 */
import type {
  Event,
  Input,
  RenderProcessGoneDetails,
  WebContentsWillNavigateEventParams,
  WebContentsWillRedirectEventParams,
} from 'electron'

/**
 * Events whose listeners take no arguments here, whatever Electron passes along.
 */
type PlainEvent =
  | 'activate'
  | 'click'
  | 'did-become-active'
  | 'blur'
  | 'closed'
  | 'enter-full-screen'
  | 'focus'
  | 'hide'
  | 'leave-full-screen'
  | 'minimize'
  | 'move'
  | 'ready-to-show'
  | 'resize'
  | 'restore'
  | 'show'
  | 'did-start-loading'
  | 'did-finish-load'
  | 'did-navigate'
  | 'did-stop-loading'

/**
 * Checks a listener against its event's name only. The emitter is untyped, so nothing stops a
 * window event from being registered on the application, where it would not fire.
 */
interface NativeListeners extends Record<PlainEvent, () => void> {
  close(event: Event): void
  'page-title-updated'(event: Event): void
  'before-input-event'(event: Event, input: Input): void
  'did-fail-load'(event: Event, code: number, description: string, url: string, isMainFrame: boolean): void
  'render-process-gone'(event: Event, details: RenderProcessGoneDetails): void
  'will-attach-webview'(event: Event): void
  'will-navigate'(event: Event<WebContentsWillNavigateEventParams>): void
  'will-redirect'(event: Event<WebContentsWillRedirectEventParams>): void
}

/** Adds listeners and returns what removes them: the application and the resident window outlive their users. */
export function listen(emitter: NodeJS.EventEmitter, listeners: Partial<NativeListeners>): () => void {
  // Taken once, so removal uses the very functions that were added, even if the object changes
  // later.
  const entries = Object.entries(listeners)
  for (const [event, listener] of entries) emitter.on(event, listener)
  return () => {
    for (const [event, listener] of entries) emitter.off(event, listener)
  }
}

export function refuse(event: Event): void {
  event.preventDefault()
}
