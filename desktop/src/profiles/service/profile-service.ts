/*
 * Offers the launcher's profile operations to plugins as the `desktopProfiles` service and adds
 * the rules that hold within one generation. A selection is first persisted, then recorded as
 * committed, and then carries a restart function, which `select` calls at once and a caller of
 * `prepareSelection` calls when it chooses. The name being persisted and the committed one are
 * shared state: they decide whether another choice waits or is refused, and they keep both
 * profiles from being deleted. Disposal sets one flag, which the methods check on entry and some
 * check again after waiting.
 */
import { type Context, Service } from '@tarnel-ai/korvel'
import { desktopError } from '../../contracts/errors.ts'
import { shareInFlight } from '../../contracts/single-run.ts'
import type { DesktopProfileSummary } from '../catalog/discovery.ts'

export interface DesktopCurrentProfile {
  readonly name: string
  readonly dir: string
}

export interface DesktopProfileSelection {
  readonly restartRequired: boolean
  /** Requests the one restart of this selection. If the user declines, it takes effect at the next start. */
  restart(): Promise<void>
}

/** The profiles of the running generation's home. Every call fails once that generation has ended. */
export interface DesktopProfiles {
  readonly current: DesktopCurrentProfile
  /** Does not select it. */
  create(name: string): DesktopProfileSummary
  list(): readonly DesktopProfileSummary[]
  /** Persists the profile for the next start. Only the first that succeeds can be chosen in a generation. */
  prepareSelection(name: string): Promise<DesktopProfileSelection>
  /** `prepareSelection`, then its restart. */
  select(name: string): Promise<void>
  canDelete(name: string): boolean
  delete(name: string): Promise<void>
}

/** The launcher's operations behind the service. */
export interface DesktopProfileServiceBootstrap {
  readonly current: DesktopCurrentProfile
  /**
   * May be absent, like `canDelete` and `delete`. Without it or `delete`, the matching service
   * call fails as unavailable; without `canDelete` the answer is false.
   */
  create?(name: string): DesktopProfileSummary
  list(): readonly DesktopProfileSummary[]
  /**
   * The result is awaited and then ignored. A throw or rejection leaves nothing committed, so
   * another profile can still be chosen.
   */
  persistSelection(name: string): unknown
  requestRestart(): void | Promise<void>
  canDelete?(name: string): boolean
  delete?(name: string): void | Promise<void>
}

declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopProfiles: DesktopProfiles
  }
  interface Events {
    /** The service has created or deleted a profile. */
    'desktop/profiles-changed'(): void
  }
}

export class DesktopProfileService extends Service implements DesktopProfiles {
  readonly #bootstrap: DesktopProfileServiceBootstrap
  readonly #current: DesktopCurrentProfile
  readonly #selecting = new Map<string, Promise<void>>()
  /**
   * Set only while a name is being persisted, and there is at most one such name at a time.
   */
  #persisting?: { readonly name: string; readonly done: Promise<DesktopProfileSelection> }
  /**
   * Once set, it stays for the rest of the generation.
   */
  #committed?: { readonly name: string; readonly selection: DesktopProfileSelection }
  #disposed = false

  constructor(ctx: Context, bootstrap: DesktopProfileServiceBootstrap) {
    super(ctx, 'desktopProfiles')
    this.#bootstrap = bootstrap
    // A frozen copy, so later changes to the launcher's object do not show here.
    this.#current = Object.freeze({ name: bootstrap.current.name, dir: bootstrap.current.dir })
    const dispose = () => {
      this.#disposed = true
    }
    ctx.effect(() => dispose, 'tovu-plugin-desktop: profile service lifetime')
  }

  get current(): DesktopCurrentProfile {
    this.#assertActive()
    return this.#current
  }

  create(name: string): DesktopProfileSummary {
    this.#assertActive()
    if (!this.#bootstrap.create) throw desktopError('profile creation is unavailable')
    const created = this.#bootstrap.create(name)
    this.ctx.emit('desktop/profiles-changed')
    return created
  }

  list(): readonly DesktopProfileSummary[] {
    this.#assertActive()
    return this.#bootstrap.list()
  }

  // This and the next are not `async`, because duplicate callers get the very same promise.
  prepareSelection(name: string): Promise<DesktopProfileSelection> {
    if (this.#disposed) return Promise.reject(disposedError())
    if (name === this.#current.name)
      return Promise.resolve(Object.freeze({ restartRequired: false, restart: async () => {} }))
    if (this.#persisting) {
      // Another name waits for the outcome, then starts over. While `a` is being persisted, `b`
      // waits: if `a` succeeds, `b` is refused below; if `a` fails, `b` is persisted in its turn.
      const retry = () => this.prepareSelection(name)
      return name === this.#persisting.name ? this.#persisting.done : this.#persisting.done.then(retry, retry)
    }
    if (this.#committed) {
      if (name === this.#committed.name) return Promise.resolve(this.#committed.selection)
      const [chosen, refused] = [JSON.stringify(this.#committed.name), JSON.stringify(name)]
      return Promise.reject(
        desktopError(
          `profile ${chosen} is already selected for restart; cannot select ${refused} before restart`,
        ),
      )
    }
    const done = this.#commit(name).finally(() => {
      this.#persisting = undefined
    })
    // `finally` calls back asynchronously, so this assignment comes before the clearing above even
    // when persisting fails at once.
    this.#persisting = { name, done }
    return done
  }

  select(name: string): Promise<void> {
    if (this.#disposed) return Promise.reject(disposedError())
    const running = this.#selecting.get(name)
    if (running) return running
    const restarted =
      name === this.#committed?.name
        ? this.#committed.selection.restart()
        : this.prepareSelection(name).then((selection) => selection.restart())
    const done = restarted.finally(() => this.#selecting.delete(name))
    // Entries last until the promise settles, so a repeated click shares the running attempt and a
    // click after a failure starts a new one.
    this.#selecting.set(name, done)
    return done
  }

  canDelete(name: string): boolean {
    this.#assertActive()
    return !this.#isTarget(name) && (this.#bootstrap.canDelete?.(name) ?? false)
  }

  async delete(name: string): Promise<void> {
    this.#assertActive()
    if (this.#isTarget(name)) throw desktopError(`selected profile ${JSON.stringify(name)} cannot be deleted`)
    if (!this.#bootstrap.delete) throw desktopError('profile deletion is unavailable')
    await this.#bootstrap.delete(name)
    // The generation may have ended during the deletion. The call then rejects although the
    // profile is gone, and no event is emitted.
    this.#assertActive()
    this.ctx.emit('desktop/profiles-changed')
  }

  async #commit(name: string): Promise<DesktopProfileSelection> {
    await this.#bootstrap.persistSelection(name)
    const selection = Object.freeze({ restartRequired: true, restart: this.#oneRestart() })
    // Recorded before the check below, because the choice is already persisted even if the
    // generation ended meanwhile and the caller gets an error.
    this.#committed = { name, selection }
    this.#assertActive()
    return selection
  }

  /** Asks again only after a request has failed. An accepted restart ends the generation, and still resolves. */
  #oneRestart(): () => Promise<void> {
    let completed = false
    const request = shareInFlight(async () => {
      if (!completed) await this.#bootstrap.requestRestart()
      completed = true
    })
    // Disposal is checked only as the call comes in. A request already under way settles by its
    // own outcome.
    return () => (this.#disposed ? Promise.reject(disposedError()) : request())
  }

  #isTarget(name: string): boolean {
    // The name still being persisted counts too; otherwise a profile could be deleted while it is
    // becoming the next start's choice.
    return name === this.#persisting?.name || name === this.#committed?.name
  }

  #assertActive(): void {
    if (this.#disposed) throw disposedError()
  }
}

function disposedError(): Error {
  return desktopError('desktopProfiles service disposed')
}
