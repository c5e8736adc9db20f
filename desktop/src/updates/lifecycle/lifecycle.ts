// Decides when to check, announce, ask and download. Whatever the user sees is the adapter's work.
import type { DesktopLocale } from '../../contracts/locale.ts'
import type {
  DesktopTrayItem,
  DesktopTrayItemRegistration,
  DesktopUpdateAdapter,
} from '../../contracts/runtime.ts'
import { onceAsync, shareInFlight } from '../../contracts/single-run.ts'
import type { DesktopReleaseChannel, UpdateCheckResult } from '../../contracts/updates.ts'
import { desktopTrayLabel } from '../../plugin-kit/tray-labels.ts'
import { checkInstallation, installedChannel } from '../check/installation-check.ts'
import { UpdateAnnouncer } from './announcer.ts'

export interface DesktopUpdatePolicy {
  /** Background checks run, though only ever in a packaged application. */
  readonly enabled: boolean
  readonly initialDelayMs: number
  /** From the end of one background check to the next. */
  readonly intervalMs: number
  readonly requestTimeoutMs: number
}

export interface DesktopUpdateLifecycleOptions {
  readonly adapter: DesktopUpdateAdapter
  readonly policy: DesktopUpdatePolicy
  readonly locale: () => DesktopLocale
  readonly registerTrayItem: (item: DesktopTrayItem) => DesktopTrayItemRegistration
}

export interface DesktopUpdateLifecycle {
  /** The manual check. Resolves when the user is through with all of it, and never rejects. */
  checkNow(): Promise<void>
  /** Waits for nothing that the user still has open. */
  dispose(): Promise<void>
}

type Verdict = UpdateCheckResult | undefined

export function startDesktopUpdateLifecycle(options: DesktopUpdateLifecycleOptions): DesktopUpdateLifecycle {
  return new DesktopUpdateLifecycleOwner(options)
}

class DesktopUpdateLifecycleOwner implements DesktopUpdateLifecycle {
  readonly #adapter: DesktopUpdateAdapter
  readonly #policy: DesktopUpdatePolicy
  readonly #locale: () => DesktopLocale
  readonly #ownChannel: DesktopReleaseChannel
  /** Aborted by disposal, and with it the running check and the running download. */
  readonly #lifetime = new AbortController()
  readonly #announcer: UpdateAnnouncer
  readonly #registration: DesktopTrayItemRegistration
  readonly #stableRegistration: DesktopTrayItemRegistration | undefined

  #pollTimer: NodeJS.Timeout | undefined
  #check: { readonly channel: DesktopReleaseChannel; readonly task: Promise<Verdict> } | undefined
  #availableVersion: string | undefined
  #downloadingVersion: string | undefined

  constructor({ adapter, policy, locale, registerTrayItem }: DesktopUpdateLifecycleOptions) {
    this.#adapter = adapter
    this.#policy = policy
    this.#locale = locale
    this.#ownChannel = installedChannel(adapter)
    this.#announcer = new UpdateAnnouncer(adapter, this.#lifetime.signal)
    this.#registration = registerTrayItem({
      id: 'check-for-updates',
      group: 'status',
      order: 10,
      label: () => this.#label(),
      invoke: () => this.checkNow(),
    })
    if (this.#ownChannel === 'beta') {
      this.#stableRegistration = registerTrayItem({
        group: 'status',
        order: 11,
        label: () => desktopTrayLabel(locale(), 'installStable'),
        invoke: () => this.#interact(() => this.#installStable()),
      })
    }
    if (adapter.isPackaged && policy.enabled) this.#schedule(policy.initialDelayMs)
  }

  checkNow(): Promise<void> {
    return this.#interact(() => this.#checkManually())
  }

  readonly dispose = onceAsync(async () => {
    this.#lifetime.abort()
    clearTimeout(this.#pollTimer)
    this.#registration.dispose()
    this.#stableRegistration?.dispose()
    await Promise.allSettled([this.#announcer.stateReady, this.#check?.task])
  })

  get #disposed(): boolean {
    return this.#lifetime.signal.aborted
  }

  // The tray

  #label(): string {
    const locale = this.#locale()
    if (this.#downloadingVersion)
      return desktopTrayLabel(locale, 'downloadingUpdate', this.#downloadingVersion)
    if (this.#availableVersion) return desktopTrayLabel(locale, 'updateAvailable', this.#availableVersion)
    return desktopTrayLabel(locale, this.#check ? 'checkingForUpdates' : 'checkForUpdates')
  }

  #refreshTray(): void {
    if (!this.#disposed) this.#registration.refresh()
  }

  // Version checks

  /** One at a time: a check of the same channel is joined, and one of the other channel goes first. */
  async #startCheck(channel: DesktopReleaseChannel): Promise<Verdict> {
    while (this.#check && this.#check.channel !== channel) await this.#check.task
    if (this.#check) return this.#check.task
    if (this.#disposed) return undefined

    const limits = { timeoutMs: this.#policy.requestTimeoutMs, signal: this.#lifetime.signal }
    const task = checkInstallation(this.#adapter, { channel, ...limits }).then((result) => {
      this.#check = undefined
      // A failed check says nothing about a version that an earlier one found.
      if (result && channel === this.#ownChannel)
        this.#availableVersion = this.#adapter.canDownload ? offeredVersion(result) : undefined
      this.#refreshTray()
      return result
    })
    this.#check = { channel, task }
    this.#refreshTray()
    return task
  }

  // In the background, where every failure is silent

  #schedule(delayMs: number): void {
    this.#pollTimer = setTimeout(async () => {
      await this.#checkInBackground().catch(() => {})
      if (!this.#disposed) this.#schedule(this.#policy.intervalMs)
    }, delayMs)
  }

  async #checkInBackground(): Promise<void> {
    if (this.#check) return
    const result = await this.#startCheck(this.#ownChannel)
    if (result && this.#availableVersion) await this.#announcer.announce(this.#availableVersion, this.#locale)
  }

  // With the user

  /** Whoever asks while a flow is open joins it and sees it again, so there is never a second panel or download. */
  readonly #interact = shareInFlight(
    (flow: () => Promise<void>) => flow().catch(() => {}),
    () => this.#adapter.revealDialogs(),
  )

  async #checkManually(): Promise<void> {
    const result = this.#availableVersion ? undefined : await this.#startCheck(this.#ownChannel)
    await this.#conclude(this.#ownChannel, this.#availableVersion, result)
  }

  async #installStable(): Promise<void> {
    const result = await this.#startCheck('stable')
    await this.#conclude('stable', offeredVersion(result), result)
  }

  async #conclude(channel: DesktopReleaseChannel, offer: string | undefined, result: Verdict): Promise<void> {
    if (this.#disposed) return
    if (offer) await this.#confirmAndDownload(offer, channel)
    else await this.#adapter.showManualCheckResult(result ?? null)
  }

  async #confirmAndDownload(version: string, channel: DesktopReleaseChannel): Promise<void> {
    const namedChannel = this.#adapter.releaseChannel && channel
    if (!(await this.#adapter.confirmDownload(version, namedChannel)) || this.#disposed) return
    // The question may have been open for hours, and the release withdrawn or replaced since.
    const result = await this.#startCheck(channel)
    if (offeredVersion(result) !== version || this.#disposed) return

    this.#downloadingVersion = version
    this.#refreshTray()
    try {
      await this.#adapter.downloadAndOpen(version, this.#lifetime.signal, namedChannel, result?.sha256)
    } finally {
      this.#downloadingVersion = undefined
      this.#refreshTray()
    }
  }
}

function offeredVersion(result: Verdict): string | undefined {
  return result?.status === 'update-available' ? result.latestVersion : undefined
}
