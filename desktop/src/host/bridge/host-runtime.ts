/*
 * Gives code in an isolated Host a desktop runtime whose calls travel over the control channel to
 * the main process. Plain data goes across as arguments, while functions stay here and are reached
 * through handlers registered under generated ids. Shells and tray items sent before the boot
 * barrier are collected, and mountScheduled waits for their answers, so a refusal fails the boot.
 * Later messages are only reported on failure. The locale lives here too, and changing it
 * publishes every tray item again.
 */
import type { DesktopLocale } from '../../contracts/locale.ts'
import type {
  DesktopProfileCreateRequest,
  DesktopRuntime,
  DesktopShellSpec,
  DesktopTrayItem,
  DesktopTrayItemRegistration,
  DesktopUpdateAdapter,
} from '../../contracts/runtime.ts'
import { onceAsync } from '../../contracts/single-run.ts'
import type { CallbackId, HostEnd, RuntimeSnapshot, ShellPreferences } from '../channel/methods.ts'
import { HostTrayItem } from './host-tray.ts'
import { reported } from './report-failure.ts'
import { fromRelayedResponse, toRelayedRequest } from './update-relay.ts'

/**
 * Lifts the time limit from calls whose answer may depend on a person.
 */
const WAITS_FOR_USER = { timeoutMs: 0 }

/** The `desktopRuntime` of an isolated Host: the native runtime, as seen through the control channel. */
export function createHostRuntime(rpc: HostEnd, snapshot: RuntimeSnapshot): DesktopRuntime {
  const call: HostEnd['call'] = (method, args, options) => reported(rpc.call(method, args, options))
  const shells = new Map<CallbackId, DesktopShellSpec>()
  const trayItems = new Set<HostTrayItem>()
  // One counter serves both kinds of id: a tray item followed by a shell gives `tray:1` and
  // `callback:2`.
  let lastId = 0
  let locale = snapshot.locale
  /** What the boot must see answered; none once it has. */
  let setup: Promise<void>[] | undefined = []

  function sendSetup(message: Promise<void>): void {
    reported(message)
    // Once the barrier has passed there is no list, and the message is only reported.
    setup?.push(message)
  }

  function applyLocale(preference: DesktopLocale | undefined): void {
    // Must come before the publishing, because a label may read the runtime's locale.
    locale = preference ?? snapshot.locale
    for (const item of trayItems) sendSetup(item.publish())
  }

  function schedule(spec: DesktopShellSpec): () => Promise<void> {
    // Functions cannot be sent over the channel, so they are split off: the two readers are sent
    // as their current values, and requestQuit becomes a handler.
    const { readLocalePreference: _locale, readThemeSource: _theme, requestQuit: _quit, ...data } = spec
    const id: CallbackId = `callback:${++lastId}`
    // Uses rpc.call directly, since sendSetup does the reporting; `call` would report the same
    // failure twice.
    sendSetup(rpc.call('shell:schedule', [id, data, ...preferencesOf(spec)]))
    const unregister = rpc.handle(`${id}:quit`, ([code]) => spec.requestQuit(code))
    shells.set(id, spec)
    // The shell and its quit handler are dropped even when the native disposal fails.
    return onceAsync(() =>
      call('shell:dispose', [id]).finally(() => {
        shells.delete(id)
        unregister()
      }),
    )
  }

  /** The boot barrier: once it has passed, the main process holds all it needs to mount the window. */
  async function mountScheduled(): Promise<void> {
    // Only now is the stored language certain to be loaded; tray labels made earlier follow the system's.
    for (const spec of shells.values()) applyLocale(spec.readLocalePreference())
    // splice empties the list before the wait, so messages added meanwhile are caught by the next
    // round. The first rejection ends the boot.
    while (setup?.length) await Promise.all(setup.splice(0))
    setup = undefined
    // The values sent by schedule may predate the loaded settings, so they are sent once more.
    for (const [id, spec] of shells) await call('shell:preferences', [id, ...preferencesOf(spec)])
  }

  function registerTrayItem(source: DesktopTrayItem): DesktopTrayItemRegistration {
    const item = new HostTrayItem(rpc, `tray:${++lastId}`, source)
    sendSetup(item.publish())
    trayItems.add(item)
    return {
      refresh() {
        if (trayItems.has(item)) sendSetup(item.publish())
      },
      dispose() {
        // delete returns true only the first time, so a second dispose sends nothing.
        if (trayItems.delete(item)) reported(item.withdraw())
      },
    }
  }

  function openProfileCreateWindow(request: DesktopProfileCreateRequest): void {
    const id: CallbackId = `callback:${++lastId}`
    // Names both handlers before they are assigned, which works because it runs only when a
    // message arrives.
    const finish = () => {
      stopSubmit()
      stopCancel()
    }
    // After a failed submission the window stays open and may submit again.
    const stopSubmit = rpc.handle(`${id}:submit`, async ([name]) => {
      // A rejection leaves before finish, so both handlers stay registered for the next attempt.
      await request.onSubmit(name)
      finish()
    })
    const stopCancel = rpc.handle(`${id}:cancel`, () => {
      finish()
      request.onCancel?.()
    })
    // Sent after both handlers exist, so the window cannot answer to an unknown id.
    void call('native:openProfileCreateWindow', [id])
  }

  return {
    platform: snapshot.platform,
    windowsBuild: snapshot.windowsBuild,
    // A getter, because the locale can change after this object is made.
    get locale() {
      return locale
    },
    updates: updateAdapter(call, snapshot.updates),
    schedule,
    mountScheduled,
    registerTrayItem,
    openProfileCreateWindow,
    setLocalePreference(preference) {
      applyLocale(preference)
      void call('native:setLocalePreference', [preference ?? null])
    },

    show: () => void call('native:show', []),
    notifyAttention: (notification) => void call('native:notifyAttention', [notification]),
    refreshBranding: (productName) => void call('native:refreshBranding', [productName]),
    openTerminal: () => void call('native:openTerminal', []),
    reloadRenderer: () => void call('native:reloadRenderer', []),
    toggleDeveloperTools: () => void call('native:toggleDeveloperTools', []),
    runMenuAction: (action) => void call('native:runMenuAction', [action]),
    reportRendererBoot: (report) => void call('native:reportRendererBoot', [report]),
    setThemeSource: (source) => void call('native:setThemeSource', [source]),
    prepareToQuit: () => void call('native:prepareToQuit', []),

    exportDiagnostics: () => call('native:exportDiagnostics', [], WAITS_FOR_USER),
    pickDirectory: () => call('native:pickDirectory', [], WAITS_FOR_USER),
    validateDirectory: (path) => call('native:validateDirectory', [path], WAITS_FOR_USER),
    openPath: (path) => call('native:openPath', [path]),
    requestRestart: () => call('native:requestRestart', []),
    requestRecoveryRestart: () => call('native:requestRecoveryRestart', []),
    switchUser: (session) => call('native:switchUser', [session ?? null]),
  }
}

/**
 * Calls both readers each time, so the result is only as fresh as the call; a missing locale
 * becomes null.
 */
function preferencesOf(spec: DesktopShellSpec): ShellPreferences {
  return [spec.readLocalePreference() ?? null, spec.readThemeSource()]
}

function updateAdapter(call: HostEnd['call'], facts: RuntimeSnapshot['updates']): DesktopUpdateAdapter {
  return {
    ...facts,
    async request(url, init) {
      // The abort signal goes to the channel as an option and is not part of the relayed request.
      const options = { signal: init.signal ?? undefined }
      return fromRelayedResponse(await call('update:request', [url, toRelayedRequest(init)], options))
    },
    confirmDownload: (version, channel) =>
      call('update:confirmDownload', [version, channel ?? null], WAITS_FOR_USER),
    showManualCheckResult: (result) => call('update:showManualCheckResult', [result], WAITS_FOR_USER),
    // No time limit applies here, but the caller can still end the wait through its signal.
    downloadAndOpen: (version, signal, channel, sha256) =>
      call('update:downloadAndOpen', [version, channel ?? null, sha256 ?? null], {
        ...WAITS_FOR_USER,
        signal,
      }),
    revealDialogs: () => void call('update:revealDialogs', []),
    notify: (notification) => void call('update:notify', [notification]),
  }
}
