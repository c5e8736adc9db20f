/*
 * Holds the state behind the settings page: the last view read, the running operation, failures
 * and a pending restart. Mounting starts a load, which publishes views while the LAN edge settles.
 * Groups pass their work to `run`, which marks the page busy, records the outcome and releases it
 * again.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { useFocusKeeper } from '../../page/focus.ts'
import type { DesktopSettingsView } from '../answers.ts'
import type { DesktopSettingsApi } from '../api.ts'
import { readDesktopSettingsUntilLanSettled } from '../network-access.ts'
import type { DesktopSettingsTranslate } from '../texts.ts'

export type BusyOperation =
  | 'load'
  | 'create-profile'
  | 'select-profile'
  | 'delete-profile'
  | 'select-fr'
  | 'material'
  | 'notification'

/** The page restarts nothing itself. When the window is still there after a while, the user has declined. */
export type RestartState = 'none' | 'restarting' | 'required'

const RESTART_NOTICE_MS = 8000

export const RESTART_TEXTS = { restarting: 'restarting', required: 'restartRequired' } as const

export interface GroupProps {
  readonly page: ReturnType<typeof useSettingsPage>
  readonly t: DesktopSettingsTranslate
}

/** What the page's groups share. One operation runs at a time, because `busy` disables every control. */
export function useSettingsPage(api: DesktopSettingsApi) {
  const [view, setView] = useState<DesktopSettingsView>()
  // Starts as `load`, so the controls are already locked in the first render, before the effect
  // runs.
  const [busy, setBusy] = useState<BusyOperation | undefined>('load')
  const [loadFailed, setLoadFailed] = useState(false)
  const [operationFailed, setOperationFailed] = useState(false)
  const [bridgeStatus, setBridgeStatus] = useState<'idle' | 'saving' | 'failed' | 'saved'>('idle')
  const [restart, setRestart] = useState<RestartState>('none')
  const poll = useRef<AbortController>()
  const keepFocus = useFocusKeeper(busy !== undefined)

  const finish = useCallback(
    (operation: BusyOperation) => setBusy((now) => (now === operation ? undefined : now)),
    [],
  )

  const load = useCallback(async () => {
    setBusy('load')
    setLoadFailed(false)
    setOperationFailed(false)
    // Ends the previous polling, so that two loops do not publish views side by side.
    poll.current?.abort()
    poll.current = new AbortController()
    try {
      // Each view is shown as soon as it is read, but the page stays busy until the loop ends.
      await readDesktopSettingsUntilLanSettled(api, setView, poll.current.signal)
    } catch (cause) {
      // An abort comes from a newer load or from unmounting and is no failure to report.
      if (!(cause instanceof Error && cause.name === 'AbortError')) setLoadFailed(true)
    } finally {
      finish('load')
    }
  }, [api, finish])

  useEffect(() => {
    void load()
    return () => poll.current?.abort()
  }, [load])

  useEffect(() => {
    if (restart !== 'restarting') return
    const timer = setTimeout(() => setRestart('required'), RESTART_NOTICE_MS)
    // Leaving the page or a change of state cancels the pending switch to `required`.
    return () => clearTimeout(timer)
  }, [restart])

  async function run(operation: BusyOperation, work: () => Promise<void>): Promise<void> {
    const forBridge = operation === 'select-fr'
    // Must come before `setBusy`, since the control in use loses the focus once it is disabled.
    keepFocus()
    setBusy(operation)
    setOperationFailed(false)
    // Any other operation resets the status, which removes an old message from the bridge's group.
    setBridgeStatus(forBridge ? 'saving' : 'idle')
    try {
      // Errors end in the catch below, so callers see no rejection. Work that must follow a
      // success belongs inside `work`.
      await work()
      if (forBridge) setBridgeStatus('saved')
    } catch {
      // The bridge's group has an alert of its own.
      if (forBridge) setBridgeStatus('failed')
      else setOperationFailed(true)
    } finally {
      finish(operation)
    }
  }

  return {
    api,
    view,
    busy,
    loadFailed,
    operationFailed,
    bridgeStatus,
    restart,
    /** No choice that takes a restart may be made now. */
    locked: busy !== undefined || restart !== 'none',
    load,
    run,
    setView,
    // Called while the state is `required`, this starts the eight seconds anew.
    announceRestart: () => setRestart('restarting'),
  }
}
