// Everything that crosses between the main process and the Host. Each method is written with the
// arguments as they arrive (null for an absent one) and the value that is answered.
import type { LaunchEnvironmentLayer } from '@tarnel-ai/tovu-launch-environment'
import type { DesktopLocale } from '../../contracts/locale.ts'
import type { DesktopMenuAction } from '../../contracts/menu-actions.ts'
import type { DesktopThemeSource } from '../../contracts/presentation.ts'
import type {
  DesktopNotification,
  DesktopRuntime,
  DesktopShellSpec,
  DesktopTrayItem,
  DesktopUpdateAdapter,
  RendererBootReport,
  SwitchUserSession,
} from '../../contracts/runtime.ts'
import type { DesktopReleaseChannel, InstallerDigests, UpdateCheckResult } from '../../contracts/updates.ts'
import type { DesktopLanHttpsCertificateResult } from '../lan/certificate-types.ts'
import type { DesktopHostOptions, DesktopHostServices } from '../options.ts'
import type { HostRpc } from './rpc.ts'

/**
 * Two minutes, against the 30 seconds that `HostRpc` uses when its constructor is given no limit.
 */
export const HOST_CALL_TIMEOUT_MS = 120_000

/** Functions never cross. They stay in the Host, and the main process calls them by these ids. */
export type CallbackId = `callback:${number}`
/**
 * Stays the same when an item is published again, which is how `tray:set` knows what to replace.
 */
export type TrayId = `tray:${number}`
/**
 * The number is the entry's place in the submenu, or -1 for the item itself: `tray:3:0` is the
 * first submenu entry of `tray:3`, and `tray:3:-1` its own command.
 */
export type TrayEntryMethod = `${TrayId}:${number}`

/**
 * Plain values only, since it travels as an argument of `boot`.
 */
export interface RuntimeSnapshot extends Pick<DesktopRuntime, 'platform' | 'windowsBuild' | 'locale'> {
  readonly updates: Pick<
    DesktopUpdateAdapter,
    'isPackaged' | 'canDownload' | 'currentVersion' | 'statePath' | 'releaseChannel' | 'installationId'
  >
}

/**
 * The fields left out are functions. The two readers are replaced by `ShellPreferences`, and the
 * quit request by a call to `callback:N:quit`.
 */
export type ShellData = Omit<DesktopShellSpec, 'readLocalePreference' | 'readThemeSource' | 'requestQuit'>
/**
 * Spread at the end of the argument list and read back by position, so the order must stay the
 * same on both sides. An unset locale is null, because JSON has no undefined.
 */
export type ShellPreferences = [locale: DesktopLocale | null, theme: DesktopThemeSource]

/**
 * The Host's items compute these values by functions. Here they are fixed at the time of
 * publishing, so a change shows only after the next `tray:set`.
 */
export interface TrayEntryRecord {
  readonly label: string
  readonly enabled: boolean
  readonly checked: boolean
  readonly type?: 'radio'
  /**
   * What the main process calls back when the entry is chosen.
   */
  readonly method: TrayEntryMethod
}

/**
 * With `native` set, the main process runs its own operation, and `method` is not called for the
 * item itself.
 */
export interface TrayItemRecord
  extends TrayEntryRecord,
    Pick<DesktopTrayItem, 'id' | 'group' | 'order' | 'native'> {
  /**
   * Its entries have no submenu field of their own, so menus go one level deep.
   */
  readonly submenu?: readonly TrayEntryRecord[]
}

/**
 * The signal travels as a cancel message instead. Headers are pairs, because a `Headers` object
 * turns into an empty object in JSON.
 */
export type RelayedRequest = Omit<RequestInit, 'signal' | 'headers'> & { headers: [string, string][] }

export interface RelayedResponse {
  readonly status: number
  readonly headers: [string, string][]
  /** Base64, so that bytes which are not text reach the reader as they are. */
  readonly body: string
}

/**
 * Results are written as plain values: `HostRpc.call` wraps them in a promise, and a handler may
 * return either form.
 */
export interface MainProcessMethods {
  certificate(): DesktopLanHttpsCertificateResult
  quit(code: number): void

  'native:show'(): void
  'native:notifyAttention'(notification: DesktopNotification): void
  'native:refreshBranding'(productName: string): void
  'native:openTerminal'(): void
  'native:reloadRenderer'(): void
  'native:toggleDeveloperTools'(): void
  'native:runMenuAction'(action: DesktopMenuAction): void
  'native:reportRendererBoot'(report: RendererBootReport): void
  'native:setLocalePreference'(locale: DesktopLocale | null): void
  'native:setThemeSource'(source: DesktopThemeSource): void
  'native:prepareToQuit'(): void
  'native:exportDiagnostics'(): void
  'native:pickDirectory'(): string | null
  'native:openPath'(path: string): string
  'native:validateDirectory'(path: string): boolean
  'native:openProfileCreateWindow'(id: CallbackId): void
  'native:requestRestart'(): void
  'native:requestRecoveryRestart'(): void
  'native:switchUser'(session: SwitchUserSession | null): void

  'shell:schedule'(id: CallbackId, data: ShellData, ...preferences: ShellPreferences): void
  'shell:preferences'(id: CallbackId, ...preferences: ShellPreferences): void
  'shell:dispose'(id: CallbackId): void

  'tray:set'(id: TrayId, record: TrayItemRecord): void
  'tray:dispose'(id: TrayId): void

  'update:request'(url: string, request: RelayedRequest): RelayedResponse
  'update:confirmDownload'(version: string, channel: DesktopReleaseChannel | null): boolean
  'update:showManualCheckResult'(result: UpdateCheckResult | null): void
  'update:downloadAndOpen'(
    version: string,
    channel: DesktopReleaseChannel | null,
    sha256: InstallerDigests | null,
  ): void
  'update:revealDialogs'(): void
  'update:notify'(notification: DesktopNotification): void
}

export interface SerializedHostOptions extends Omit<DesktopHostOptions, 'desktopLaunchEnvironment'> {
  readonly launchEnvironmentLayers: readonly LaunchEnvironmentLayer[]
}

/**
 * The methods with an id in their name are registered while the Host runs, one for each callback
 * or tray entry, and the template keys let `handle` and `call` check their arguments all the same.
 */
export interface HostMethods {
  boot(options: SerializedHostOptions, runtime: RuntimeSnapshot, rendererToken: string): { pid: number }
  stop(): void
  status(): { pid: number; services: DesktopHostServices }

  [quit: `${CallbackId}:quit`]: (code: number) => void
  [submit: `${CallbackId}:submit`]: (name: string) => void
  [cancel: `${CallbackId}:cancel`]: () => void
  [invoke: TrayEntryMethod]: () => void
}

/**
 * The same two maps in opposite places: what one end serves is exactly what the other may call.
 */
export type MainProcessEnd = HostRpc<MainProcessMethods, HostMethods>
export type HostEnd = HostRpc<HostMethods, MainProcessMethods>
