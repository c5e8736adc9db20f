// A Windows shutdown or log-off raises no `before-quit`. It tells each window, and then ends the process at once.
import { app, BrowserWindow } from 'electron'

export interface SessionEndSteps {
  /** Called for every window. */
  requestQuit(): void
  /** Nothing runs after it has returned. */
  markRunClean(): void
}

/** Never objects, so the system is not held up. Returns the remover. */
export function installSessionEnd({ requestQuit, markRunClean }: SessionEndSteps): () => void {
  const watch = (window: BrowserWindow) =>
    window.on('query-session-end', requestQuit).on('session-end', markRunClean)
  const created = (_event: unknown, window: BrowserWindow) => watch(window)
  // After a change of user the resident window is there already.
  for (const window of BrowserWindow.getAllWindows()) watch(window)
  app.on('browser-window-created', created)
  return () => {
    app.off('browser-window-created', created)
    for (const window of BrowserWindow.getAllWindows())
      window.off('query-session-end', requestQuit).off('session-end', markRunClean)
  }
}
