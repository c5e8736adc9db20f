/*
 * Connects the market to a desktop window once all three of the window's services are there. One
 * account store is shared by the sign-in form, the user panel, the provider and the sign-in entry,
 * so they agree on who is signed in. Registrations are made as effects and end with the context.
 */
import type {} from '@tarnel-ai/tovu-api-remotes/client'
import type {} from '@tarnel-ai/tovu-client-locale/client'
import { addStyles, type Observable } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { createAccount } from './account.ts'
import type { DesktopServices } from './desktop.ts'
import styles from './styles.scss'
import { en, zh } from './texts.ts'
import { AgentList, SignInForm, UserPanel } from './views.tsx'

/** Keeps a registration in step with a source, by making it anew after each change. */
function following(source: Observable<unknown>, register: () => (() => void) | undefined): () => void {
  // Holds the remover of the newest registration, or undefined when `register` chose to add
  // nothing.
  let remove = register()
  const unsubscribe = source.subscribe(() => {
    // The old entry goes first, so the same id is not registered twice at once.
    remove?.()
    remove = register()
  })
  // Unsubscribing comes first, so a change during removal cannot register anew.
  return () => {
    unsubscribe()
    remove?.()
  }
}

function joinDesktop(ctx: ClientContext & DesktopServices): void {
  const { desktopRail: rail, locale } = ctx
  const t = locale.bind('market')
  const markers = new URLSearchParams(location.search)
  const account = createAccount(ctx.connection)
  const renderLogin = () => <SignInForm account={account} t={t} />
  const renderAgents = () => (
    <AgentList presets={ctx.remote.agentPresets} chat={ctx.desktopChatLaunch} t={t} />
  )

  // The texts come before the rail entries, whose labels are looked up at registration.
  ctx.effect(() => locale.register('market', { zh, en }))
  ctx.effect(() => addStyles(styles))
  ctx.effect(() =>
    ctx.desktopUser.setProvider({
      // These getters read the snapshot on each call, so the provider is set once and still
      // follows the account.
      getState: () => account.getSnapshot().state,
      getUser: () => account.getSnapshot().user,
      subscribe: account.subscribe,
      signOut: () => void account.signOut(),
      renderLogin,
      renderPanel: () => (
        <UserPanel account={account} server={markers.get('tovu-desktop-api-base-url')} t={t} />
      ),
    }),
  )
  const addAgentsEntry = () =>
    rail.registerEntry({
      id: 'agent-market',
      icon: 'AppstoreOutlined',
      label: t('agents'),
      order: 10,
      render: renderAgents,
    })
  // No entry is added while the state is `loading` either, so a user with a kept token does not
  // see it flash up at the start.
  const addSignInEntry = () =>
    account.getSnapshot().state === 'anonymous'
      ? rail.registerEntry({
          id: 'sign-in',
          icon: 'LoginOutlined',
          label: t('signIn'),
          position: 'bottom',
          render: renderLogin,
        })
      : undefined
  // A label is a plain string fixed at registration, so a change of language needs a new entry.
  ctx.effect(() => following(locale.language, addAgentsEntry))
  ctx.effect(() => following(account, addSignInEntry))
  // With a launcher token the state changes before this call returns; otherwise it stays `loading`
  // until the Host has answered.
  void account.restore(markers.get('tovu-desktop-login-token'))
}

export const inject = ['connection', 'locale', 'remote']

export function apply(ctx: ClientContext): void {
  ctx.inject<DesktopServices>(['desktopRail', 'desktopUser', 'desktopChatLaunch'], joinDesktop)
}
