import type { DesktopLocale } from './locale.ts'
import type { DesktopMenuAction } from './menu-actions.ts'
import type {
  DesktopPlatform,
  DesktopShellMode,
  DesktopThemeSource,
  DesktopWindowMaterial,
} from './presentation.ts'
import type {
  DesktopInstallationId,
  DesktopReleaseChannel,
  InstallerDigests,
  UpdateCheckResult,
} from './updates.ts'

export { desktopFixedShellMode } from './presentation.ts'

/** Generic by rule: never a prompt, a response, a path, a session id or a model name. */
export interface DesktopNotification {
  readonly title: string
  readonly body: string
}

export interface DesktopTrayIcons {
  /** For macOS, which tints it. */
  readonly templatePath: string
  readonly bluePath: string
}

/** Where a terminal opens; fixed once per start. */
export interface DesktopTerminalSpec {
  readonly profileName: string
  readonly profileDir: string
  readonly homeDir: string
}

/** Marks the main window's own requests. The value never reaches a file, a log or an address. */
export interface DesktopRendererAccessHeader {
  readonly name: string
  readonly value: string
}

export type RendererBootReport =
  | { readonly status: 'healthy' }
  | { readonly status: 'failed'; readonly plugins: readonly string[]; readonly error?: string }
  /** A user switch interrupted the boot. The renderer never sends this. */
  | { readonly status: 'cancelled' }

export interface SwitchUserSession {
  readonly userKey: string
  readonly displayName?: string
  readonly token?: string
}

export type DesktopTrayItemGroup = 'tools' | 'profiles' | 'status'

export interface DesktopTraySubmenuItem {
  readonly type?: 'radio'
  label(): string
  enabled?(): boolean
  checked?(): boolean
  invoke(): void | Promise<void>
}

/** Its functions are read each time the menu is built, so `refresh()` is all that a change needs. */
export interface DesktopTrayItem {
  readonly id?: string
  readonly group: DesktopTrayItemGroup
  /** Ascending within the group. */
  readonly order: number
  label(): string
  enabled?(): boolean
  /** Never run when the item has a submenu. */
  invoke(): void | Promise<void>
  /** Names the runtime's operation when that is all `invoke` does. The entry then works without the Host. */
  readonly native?: 'exportDiagnostics' | 'openTerminal'
  submenu?(): readonly DesktopTraySubmenuItem[]
}

export interface DesktopTrayItemRegistration {
  refresh(): void
  dispose(): void
}

/** What the `desktop-shell` plugin hands over for one window generation. */
export interface DesktopShellSpec {
  readonly mode: DesktopShellMode
  /** The material in effect, as opposed to the two configured ones. */
  readonly material: DesktopWindowMaterial
  readonly macosMaterial?: string
  readonly windowsMaterial?: string
  readonly windowsBuild?: number
  readonly width: number
  readonly height: number
  readonly minWidth: number
  readonly minHeight: number
  readonly url: string
  /** The token exchange, fetched in the window's session before `url` is loaded. */
  readonly authenticationUrl: string
  readonly rendererAccessHeader: DesktopRendererAccessHeader
  readonly productName: string
  readonly windowTitle: string
  readonly iconPath: string
  readonly trayIcons: DesktopTrayIcons
  /** None means that native surfaces follow the system language. */
  readLocalePreference(): DesktopLocale | undefined
  readThemeSource(): DesktopThemeSource
  requestQuit(code: number): void | Promise<void>
}

/** The native half of updates. */
export interface DesktopUpdateAdapter {
  readonly isPackaged: boolean
  /** Packaged, on a platform that has an installer. */
  readonly canDownload: boolean
  readonly currentVersion: string
  readonly releaseChannel?: DesktopReleaseChannel
  readonly statePath: string
  readonly installationId?: DesktopInstallationId
  /** Made by the main process, which knows the system's proxy and certificates. It follows no redirect. */
  request(url: string, init: RequestInit): Promise<Response>
  confirmDownload(version: string, channel?: DesktopReleaseChannel): Promise<boolean>
  /** `null` when the check failed. Resolves once the user has closed the panel. */
  showManualCheckResult(result: UpdateCheckResult | null): Promise<void>
  downloadAndOpen(
    version: string,
    signal: AbortSignal,
    channel?: DesktopReleaseChannel,
    sha256?: InstallerDigests,
  ): Promise<void>
  /** Brings the dialogs that are open to the front. */
  revealDialogs(): void
  notify(notification: DesktopNotification): void
}

export interface DesktopProfileCreateRequest {
  /** A failure keeps the window open. */
  onSubmit(name: string): void | Promise<void>
  onCancel?(): void
}

/**
 * Everything that may be asked of the native shell: the service `desktopRuntime`, for this package's own
 * plugins only. In the isolated Host it is a proxy, and operations without a result are sent without
 * waiting, so never rely on those throwing.
 */
export interface DesktopRuntime {
  readonly platform: DesktopPlatform
  readonly windowsBuild: number | undefined
  readonly locale: DesktopLocale
  readonly updates: DesktopUpdateAdapter

  /** Registers the one window generation of this start; the result releases it. */
  schedule(spec: DesktopShellSpec): () => Promise<void>
  mountScheduled(): Promise<void>
  show(): void
  /** Does nothing while the main window has the focus. */
  notifyAttention(notification: DesktopNotification): void
  refreshBranding(productName: string): void
  registerTrayItem(item: DesktopTrayItem): DesktopTrayItemRegistration
  openTerminal(): void
  reloadRenderer(): void
  toggleDeveloperTools(): void
  runMenuAction(action: DesktopMenuAction): void
  /** Always resolves; a failure is shown to the user. */
  exportDiagnostics(): Promise<void>
  /** Windows only. `null` when cancelled. */
  pickDirectory(): Promise<string | null>
  /** Resolves to the system's error text, which is empty on success. */
  openPath(path: string): Promise<string>
  validateDirectory(path: string): Promise<boolean>
  openProfileCreateWindow(request: DesktopProfileCreateRequest): void
  reportRendererBoot(report: RendererBootReport): void
  setLocalePreference(locale: DesktopLocale | undefined): void
  setThemeSource(source: DesktopThemeSource): void
  /** Asks the user first; concurrent requests share one confirmation. */
  requestRestart(): Promise<void>
  requestRecoveryRestart(): Promise<void>
  /** Without a session the window returns to the sign-in page. */
  switchUser(session?: SwitchUserSession): Promise<void>
  prepareToQuit(): void
}
