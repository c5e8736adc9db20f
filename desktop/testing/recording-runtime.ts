/*
 * Builds an in-memory `DesktopRuntime` so that code written against the native shell can run in a
 * test. Operations that must answer give fixed replies: update requests get a 404, a download is
 * declined, no directory is picked and any directory is valid. `schedule` and `registerTrayItem`
 * also keep state, adding to a set that the disposer they return takes from again, so the sets
 * show what is live at that moment.
 */
import { vi } from 'vitest'
import { desktopProductVersion } from '../src/base/package-paths.ts'
import type { DesktopPlatform } from '../src/contracts/presentation.ts'
import type {
  DesktopRuntime,
  DesktopShellSpec,
  DesktopTrayItem,
  DesktopUpdateAdapter,
} from '../src/contracts/runtime.ts'

/** A native runtime without windows: every operation is a spy, and shells and tray items are kept. */
export function recordingRuntime(platform: DesktopPlatform = 'linux') {
  const shells = new Set<DesktopShellSpec>()
  const trayItems = new Set<DesktopTrayItem>()
  // Checked by `satisfies` and not by an annotation, so the spies keep their mock types and a test
  // can read calls or replace an answer without a cast.
  const runtime = {
    platform,
    windowsBuild: platform === 'win32' ? 22_631 : undefined,
    locale: 'en',
    updates: {
      isPackaged: false,
      canDownload: false,
      currentVersion: desktopProductVersion(),
      statePath: '',
      request: vi.fn<DesktopUpdateAdapter['request']>(async () => new Response(null, { status: 404 })),
      confirmDownload: vi.fn<DesktopUpdateAdapter['confirmDownload']>(async () => false),
      showManualCheckResult: vi.fn<DesktopUpdateAdapter['showManualCheckResult']>(async () => {}),
      downloadAndOpen: vi.fn<DesktopUpdateAdapter['downloadAndOpen']>(async () => {}),
      revealDialogs: vi.fn(),
      notify: vi.fn<DesktopUpdateAdapter['notify']>(),
    },
    schedule: vi.fn((spec: DesktopShellSpec) => {
      // Kept by identity: the same object scheduled twice is one entry, and the first disposer to
      // run removes it.
      shells.add(spec)
      return async () => void shells.delete(spec)
    }),
    registerTrayItem(item: DesktopTrayItem) {
      trayItems.add(item)
      return { refresh() {}, dispose: () => void trayItems.delete(item) }
    },
    mountScheduled: vi.fn(async () => {}),
    show: vi.fn(),
    notifyAttention: vi.fn<DesktopRuntime['notifyAttention']>(),
    refreshBranding: vi.fn<DesktopRuntime['refreshBranding']>(),
    openTerminal: vi.fn(),
    reloadRenderer: vi.fn(),
    toggleDeveloperTools: vi.fn(),
    runMenuAction: vi.fn<DesktopRuntime['runMenuAction']>(),
    exportDiagnostics: vi.fn(async () => {}),
    pickDirectory: vi.fn<DesktopRuntime['pickDirectory']>(async () => null),
    openPath: vi.fn<DesktopRuntime['openPath']>(async () => ''),
    validateDirectory: vi.fn<DesktopRuntime['validateDirectory']>(async () => true),
    openProfileCreateWindow: vi.fn<DesktopRuntime['openProfileCreateWindow']>(),
    reportRendererBoot: vi.fn<DesktopRuntime['reportRendererBoot']>(),
    setLocalePreference: vi.fn<DesktopRuntime['setLocalePreference']>(),
    setThemeSource: vi.fn<DesktopRuntime['setThemeSource']>(),
    requestRestart: vi.fn(async () => {}),
    requestRecoveryRestart: vi.fn(async () => {}),
    switchUser: vi.fn<DesktopRuntime['switchUser']>(async () => {}),
    prepareToQuit: vi.fn(),
  } satisfies DesktopRuntime
  // The spread copies references, so callers get the very spies and sets that the closures above
  // use.
  return { ...runtime, shells, trayItems }
}
