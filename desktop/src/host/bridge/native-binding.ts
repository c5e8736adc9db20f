// The main process's side of the bridge: serves the Host's proxy from the native runtime.
import type {
  DesktopRuntime,
  DesktopTrayItemRegistration,
  DesktopTraySubmenuItem,
  DesktopUpdateAdapter,
} from '../../contracts/runtime.ts'
import type {
  CallbackId,
  MainProcessEnd,
  MainProcessMethods,
  RuntimeSnapshot,
  ShellPreferences,
  TrayEntryRecord,
  TrayId,
} from '../channel/methods.ts'
import type { HandlersOf } from '../channel/rpc.ts'
import { afterAcknowledging, reported } from './report-failure.ts'
import { toRelayedResponse } from './update-relay.ts'

/**
 * A `native:` method added to the map in `channel/methods.ts` joins this union by its name, and
 * the table in `serveOperations` then fails to compile until it has a handler.
 */
type NativeOperation = keyof MainProcessMethods & `native:${string}`
/**
 * The serve functions take these members apart, so an implementation must work without its `this`.
 */
type Channel = Pick<MainProcessEnd, 'call' | 'handle' | 'closed'>

/** Passing a quit on takes a Host no time, unless it is blocked. */
const QUIT_CALL_TIMEOUT_MS = 3000

/**
 * Picks the fields by name, because the runtime and its update adapter also carry methods, which
 * JSON cannot take across. The values are those of the moment of the call.
 */
export function runtimeSnapshot({
  platform,
  windowsBuild,
  locale,
  updates,
}: DesktopRuntime): RuntimeSnapshot {
  const { isPackaged, canDownload, currentVersion, statePath, releaseChannel, installationId } = updates
  return {
    platform,
    windowsBuild,
    locale,
    updates: { isPackaged, canDownload, currentVersion, statePath, releaseChannel, installationId },
  }
}

/** The result releases whatever the Host did not dispose itself before it ended. */
export function bindNativeRuntime(rpc: MainProcessEnd, runtime: DesktopRuntime): () => Promise<void> {
  // Collects what `handle` returns for every handler below, so that the release can take them all
  // off the channel again.
  const handlers: (() => void)[] = []
  const channel: Channel = {
    // The arrow keeps `rpc` as the receiver. `HostRpc.call` reads private fields, and would throw
    // if it were called as the bare function that destructuring yields.
    call: (method, args, options) => rpc.call(method, args, options),
    closed: rpc.closed,
    handle(name, handler) {
      const unregister = rpc.handle(name, handler)
      handlers.push(unregister)
      return unregister
    },
  }
  serveOperations(channel, runtime)
  serveUpdates(channel, runtime.updates)
  const releaseTray = serveTray(channel, runtime)
  const releaseShells = serveShells(channel, runtime)

  // Handlers go last, so the Host can still be answered while its shells are being released. The
  // `finally` removes them even if a release fails.
  return async () => {
    try {
      releaseTray()
      await releaseShells()
    } finally {
      // `splice(0)` empties the list while handing out its content, so a second release finds
      // nothing to unregister.
      for (const unregister of handlers.splice(0)) unregister()
    }
  }
}

function serveOperations({ call, handle }: Channel, runtime: DesktopRuntime): void {
  // Arguments arrive as one array, and a null becomes undefined where the runtime takes an
  // optional value. The operations wrapped in `afterAcknowledging` answer the Host before their
  // work starts, so a failure of that work reaches only stderr and never the caller.
  const operations: HandlersOf<MainProcessMethods, NativeOperation> = {
    'native:show': () => runtime.show(),
    'native:notifyAttention': ([notification]) => runtime.notifyAttention(notification),
    'native:refreshBranding': ([productName]) => runtime.refreshBranding(productName),
    'native:openTerminal': () => runtime.openTerminal(),
    'native:reloadRenderer': () => runtime.reloadRenderer(),
    'native:toggleDeveloperTools': () => runtime.toggleDeveloperTools(),
    'native:runMenuAction': ([action]) => runtime.runMenuAction(action),
    'native:reportRendererBoot': ([report]) => runtime.reportRendererBoot(report),
    'native:setLocalePreference': ([locale]) => runtime.setLocalePreference(locale ?? undefined),
    'native:setThemeSource': ([source]) => runtime.setThemeSource(source),
    'native:prepareToQuit': () => runtime.prepareToQuit(),
    'native:exportDiagnostics': () => runtime.exportDiagnostics(),
    'native:pickDirectory': () => runtime.pickDirectory(),
    'native:openPath': ([path]) => runtime.openPath(path),
    'native:validateDirectory': ([path]) => runtime.validateDirectory(path),
    'native:requestRestart': () => afterAcknowledging(() => runtime.requestRestart()),
    'native:requestRecoveryRestart': () => afterAcknowledging(() => runtime.requestRecoveryRestart()),
    'native:switchUser': ([session]) => afterAcknowledging(() => runtime.switchUser(session ?? undefined)),
    'native:openProfileCreateWindow': ([id]) =>
      runtime.openProfileCreateWindow({
        // The promise is handed back, so a name that the Host refuses rejects for whoever awaits
        // `onSubmit`. Nobody is given the outcome of a cancel, hence its failure is written out
        // instead.
        onSubmit: (name) => call(`${id}:submit`, [name]),
        onCancel: () => void reported(call(`${id}:cancel`, [])),
      }),
  }
  const isOperation = (name: string): name is NativeOperation => name in operations
  // The type parameter ties a name to its own handler. Over the plain union, the compiler could
  // not tell that the two belong together.
  const serve = <Name extends NativeOperation>(name: Name) => handle(name, operations[name])
  Object.keys(operations).filter(isOperation).forEach(serve)
}

function serveUpdates({ handle }: Channel, updates: DesktopUpdateAdapter): void {
  // `signal` stands after the spread and belongs to this one call, so a cancel message or a closed
  // channel aborts the request on the network too.
  handle('update:request', async ([url, request], signal) =>
    toRelayedResponse(await updates.request(url, { ...request, signal })),
  )
  handle('update:confirmDownload', ([version, channel]) =>
    updates.confirmDownload(version, channel ?? undefined),
  )
  handle('update:showManualCheckResult', ([result]) => updates.showManualCheckResult(result))
  // The signal lets the Host abandon a running download. Absent optional values arrive as null and
  // are turned back into undefined.
  handle('update:downloadAndOpen', ([version, channel, sha256], signal) =>
    updates.downloadAndOpen(version, signal, channel ?? undefined, sha256 ?? undefined),
  )
  handle('update:revealDialogs', () => updates.revealDialogs())
  handle('update:notify', ([notification]) => updates.notify(notification))
}

function serveTray({ call, handle, closed }: Channel, runtime: DesktopRuntime): () => void {
  const registrations = new Map<TrayId, DesktopTrayItemRegistration>()
  // Does nothing for an id that is unknown or already disposed, so `tray:set` can call it for a
  // first registration as well.
  const dispose = (id: TrayId) => {
    registrations.get(id)?.dispose()
    registrations.delete(id)
  }
  const entry = ({ type, label, enabled, checked, method }: TrayEntryRecord): DesktopTraySubmenuItem => ({
    type,
    label: () => label,
    // A click could no longer reach the commands once the Host is gone, so the entry turns itself
    // off then.
    enabled: () => enabled && !closed.aborted,
    checked: () => checked,
    // A tray command may open a dialog, so it takes as long as the user does.
    invoke: () => reported(call(method, [], { timeoutMs: 0 })),
  })

  handle('tray:set', ([trayId, record]) => {
    // The old registration goes before the new one is made, which leaves at most one for each
    // `trayId`.
    dispose(trayId)
    const { id, group, order, native, submenu } = record
    // The order of the spreads matters: a `native` item replaces `enabled` and `invoke` from
    // `entry`, so it runs in the main process and stays usable after the Host has ended. `trayId`
    // names the registration, while `id` from the record is the item's own.
    const item = {
      ...entry(record),
      ...(native && { enabled: () => record.enabled, invoke: () => runtime[native]() }),
      id,
      group,
      order,
      submenu: submenu && (() => submenu.map(entry)),
    }
    registrations.set(trayId, runtime.registerTrayItem(item))
  })
  handle('tray:dispose', ([id]) => dispose(id))
  // `closed.aborted` is already true when this runs, so `enabled` gives false to whatever asks
  // during the refresh.
  closed.addEventListener('abort', () => {
    for (const registration of registrations.values()) registration.refresh()
  })

  return () => {
    for (const id of registrations.keys()) dispose(id)
  }
}

function serveShells({ call, handle }: Channel, runtime: DesktopRuntime): () => Promise<void> {
  const shells = new Map<CallbackId, { kept: { preferences: ShellPreferences }; release(): Promise<void> }>()
  // The entry leaves the map before the wait, so a second disposal during a slow release finds
  // nothing and cannot release twice.
  const dispose = async (id: CallbackId) => {
    const shell = shells.get(id)
    shells.delete(id)
    await shell?.release()
  }

  handle('shell:schedule', ([id, data, ...preferences]) => {
    if (shells.has(id)) throw new Error('Duplicate Host shell')
    // The read functions below and the map entry share this one object. `shell:preferences`
    // replaces the array inside it, and the next read sees the new values without another
    // schedule.
    const kept = { preferences }
    const release = runtime.schedule({
      ...data,
      readLocalePreference: () => kept.preferences[0] ?? undefined,
      readThemeSource: () => kept.preferences[1],
      // The runtime must see this fail when the Host is gone or blocked, to quit without it.
      requestQuit: (code) => reported(call(`${id}:quit`, [code], { timeoutMs: QUIT_CALL_TIMEOUT_MS })),
    })
    shells.set(id, { kept, release })
  })
  handle('shell:preferences', ([id, ...preferences]) => {
    // Preferences for a shell that was never scheduled, or is already disposed, fail the Host's
    // call instead of being dropped silently.
    const shell = shells.get(id)
    if (!shell) throw new Error('Host shell is unavailable')
    shell.kept.preferences = preferences
  })
  handle('shell:dispose', ([id]) => dispose(id))

  // Starts all releases together, and rejects with the first failure.
  return async () => void (await Promise.all([...shells.keys()].map(dispose)))
}
