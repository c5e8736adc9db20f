// Who is signed in, as the registered provider tells it. The page owns no sign-in of its own.
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import type { ReactNode } from 'react'
import { disposeAll } from '../page/document.ts'
import { provideService } from '../page/service.ts'
import { createStore } from '../page/store.ts'
import { closeDesktopRail, DESKTOP_USER_RAIL_ENTRY_ID, upsertFrameworkRailEntry } from '../rail/store.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    desktopUser: DesktopUserService
  }
  interface ClientEvents {
    'user/signed-in-changed': [user: DesktopUser | null]
  }
}

export interface DesktopUser {
  readonly id: string
  readonly userName: string
  readonly displayName?: string
  /** An image's address. */
  readonly avatar?: string
}

/**
 * What a provider may report. `unregistered` is left out because the service alone adds it, while
 * no provider is set.
 */
export type DesktopUserState = 'loading' | 'anonymous' | 'authenticated'

export interface DesktopUserProvider {
  getState(): DesktopUserState
  /** The same object for as long as the user is the same: a new one counts as a change of user. */
  getUser(): DesktopUser | null
  /**
   * The listener gets no arguments: the service reads `getState` and `getUser` again on each call,
   * so both must already hold the new values.
   */
  subscribe(listener: () => void): () => void
  signOut(): void
  renderLogin(): ReactNode
  renderPanel(): ReactNode
}

export interface DesktopUserSnapshot {
  readonly state: DesktopUserState | 'unregistered'
  readonly user: DesktopUser | null
}

export interface DesktopUserService {
  getState(): DesktopUserSnapshot['state']
  getUser(): DesktopUser | null
  subscribe(listener: () => void): () => void
  /** The last registration wins. */
  setProvider(provider: DesktopUserProvider): () => void
}

const UNREGISTERED: DesktopUserSnapshot = { state: 'unregistered', user: null }

const store = createStore(UNREGISTERED)
/**
 * At most one provider is attached. This and its unsubscriber are set in `setProvider` and cleared
 * together in `detachProvider`.
 */
let activeProvider: DesktopUserProvider | undefined
let unsubscribeProvider: (() => void) | undefined
let announce: ((user: DesktopUser | null) => void) | undefined

export const { getSnapshot: userSnapshot, subscribe: subscribeUser } = store

export function activeUserProvider(): DesktopUserProvider | undefined {
  return activeProvider
}

/**
 * A blank display name falls through to the user name: '  ' with ' ada ' gives 'ada'. The result
 * is empty when neither holds any text.
 */
export function shownUserName(user: DesktopUser): string {
  return user.displayName?.trim() || (user.userName ?? '').trim()
}

/**
 * Every change of the store passes through here. The store is set first, so the rail and the
 * event's listeners already find the new snapshot. Only `anonymous` to `authenticated` closes the
 * rail; a page that starts in `loading` keeps its open entry. Going from `loading` to `anonymous`
 * with a null user notifies subscribers but emits no event.
 */
function update(next: DesktopUserSnapshot): void {
  const previous = userSnapshot()
  if (next.state === previous.state && next.user === previous.user) return
  store.set(next)
  if (previous.state === 'anonymous' && next.state === 'authenticated') closeDesktopRail()
  if (next.user !== previous.user) announce?.(next.user)
}

/**
 * The provider is cleared before the update, so a subscriber that asks for it during
 * `unregistered` gets undefined.
 */
function detachProvider(): void {
  unsubscribeProvider?.()
  unsubscribeProvider = undefined
  activeProvider = undefined
  update(UNREGISTERED)
}

export const USER_SERVICE: DesktopUserService = {
  getState: () => userSnapshot().state,
  getUser: () => userSnapshot().user,
  subscribe: subscribeUser,
  setProvider(provider) {
    // The check makes a late call from a replaced provider do nothing.
    const mirror = () => {
      if (activeProvider === provider) update({ state: provider.getState(), user: provider.getUser() })
    }
    detachProvider()
    activeProvider = provider
    unsubscribeProvider = provider.subscribe(mirror)
    // Reads the provider's present state at once, since it may have been signed in long before it
    // was registered.
    mirror()
    return () => {
      // A disposer that outlives its registration must not detach the provider that took its
      // place.
      if (activeProvider === provider) detachProvider()
    }
  },
}

export function provideDesktopUser(ctx: ClientContext): () => void {
  // Set before the service is provided, so a change made by its first consumer is already emitted.
  announce = (user) => ctx.emit('user/signed-in-changed', user)
  return provideService(ctx, 'desktopUser', USER_SERVICE)
}

/** The surface behind the account menu's profile item. It is registered anew to draw each change. */
export function registerDesktopUserRailEntry(_ctx: ClientContext): () => void {
  const register = () =>
    upsertFrameworkRailEntry({
      id: DESKTOP_USER_RAIL_ENTRY_ID,
      icon: undefined,
      label: '账号',
      order: 20,
      position: 'bottom',
      render: () => activeProvider?.renderPanel(),
    })
  // `register()` runs now and leaves its disposer, while `closeDesktopRail` is passed uncalled, to
  // run on disposal. The subscription registers the entry again on each change of the user store.
  return disposeAll(register(), closeDesktopRail, subscribeUser(register))
}
