import { isDeepStrictEqual } from 'node:util'
import { desktopError } from '../../contracts/errors.ts'
import type { DesktopNotificationSettings } from '../../contracts/notification-settings.ts'
import { withEffectiveBrowserAccess } from '../settings/browser-access.ts'
import {
  type DesktopProfilePreferences,
  type DesktopProfileSettings,
  desktopProfilePreferencesFromSettings,
  writeDesktopProfilePreferences,
} from './preferences.ts'

export interface CapturedSettings {
  readonly desktop: DesktopProfileSettings
  readonly notifications: DesktopNotificationSettings
}

/**
 * The only writer of the active profile's preferences while a Host runs. Each write is computed at its
 * turn, from the last one that succeeded, so two changes of different fields never undo each other.
 */
export class DesktopProfilePreferenceQueue {
  readonly #userDataDir: string
  readonly #profileDir: string
  #current: DesktopProfilePreferences
  #tail: Promise<unknown> = Promise.resolve()
  #stopping = false

  constructor(userDataDir: string, profileDir: string, initial: DesktopProfilePreferences) {
    this.#userDataDir = userDataDir
    this.#profileDir = profileDir
    this.#current = initial
  }

  get current(): DesktopProfilePreferences {
    return this.#current
  }

  captureSettings(read: () => CapturedSettings): Promise<DesktopProfilePreferences> {
    return this.#enqueue(({ market, frEnabled }) => {
      const { desktop, notifications } = read()
      // The namespace accepts `lan` without `openBrowser`. The stored form does not, and a refused write
      // would have the next start mirror stale preferences over every change made since.
      const effective = withEffectiveBrowserAccess(desktop)
      return desktopProfilePreferencesFromSettings(effective, notifications, market, frEnabled)
    })
  }

  selectFr(enabled: boolean): Promise<DesktopProfilePreferences> {
    return this.#enqueue((current) =>
      desktopProfilePreferencesFromSettings(current, current.notifications, current.market, enabled),
    )
  }

  /** Refuses further writes and waits for the queued ones. */
  async flush(): Promise<void> {
    this.#stopping = true
    await this.#tail
  }

  #enqueue(
    update: (current: DesktopProfilePreferences) => DesktopProfilePreferences,
  ): Promise<DesktopProfilePreferences> {
    if (this.#stopping) return Promise.reject(desktopError('Profile preferences are stopping'))
    const write = this.#tail.then(async () => {
      const next = update(this.#current)
      // Most starts change nothing, and must not need room on the disk for that.
      const isUnchanged = isDeepStrictEqual({ ...this.#current, ...next }, this.#current)
      if (!isUnchanged)
        this.#current = await writeDesktopProfilePreferences(this.#userDataDir, this.#profileDir, next)
      return this.#current
    })
    this.#tail = Promise.allSettled([write])
    return write
  }
}
