/*
 * Exposes a small bridge to the page: one call that sends a command and awaits its answer, and two
 * subscriptions, for dismissals and for state. The channels are fixed here, so the page chooses
 * only the payload.
 */
import { contextBridge, type IpcRendererEvent, ipcRenderer } from 'electron'
import {
  CHROME_COMMAND_CHANNEL,
  CHROME_DISMISS_CHANNEL,
  CHROME_STATE_CHANNEL,
  COMPATIBILITY_CHROME_BRIDGE,
  type CompatibilityChromeBridge,
} from '../../contracts/compatibility-chrome.ts'

/** The event stays on this side: through its sender the page could reach any channel. */
function subscribe<Payload extends unknown[]>(
  channel: string,
  listener: (...payload: Payload) => void,
): () => void {
  const forward = (_event: IpcRendererEvent, ...payload: Payload) => listener(...payload)
  ipcRenderer.on(channel, forward)
  return () => {
    // Needs the very function given to `on`; `listener` itself was never registered.
    ipcRenderer.removeListener(channel, forward)
  }
}

const bridge: CompatibilityChromeBridge = {
  invoke: (command) => ipcRenderer.invoke(CHROME_COMMAND_CHANNEL, command),
  onDismiss: (listener) => subscribe(CHROME_DISMISS_CHANNEL, listener),
  subscribe: (listener) => subscribe(CHROME_STATE_CHANNEL, listener),
}

contextBridge.exposeInMainWorld(COMPATIBILITY_CHROME_BRIDGE, bridge)
