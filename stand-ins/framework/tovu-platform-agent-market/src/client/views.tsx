/*
 * Draws the agent list, the sign-in form and the user's profile. The components get their services
 * and texts as props: `AgentList` loads its own rows and launches chats, `SignInForm` hands its
 * fields to the account, and `UserPanel` redraws as the account store changes. Failures to load or
 * sign in are kept as local state and shown through `Alert`.
 */
import type { PresetRow, RemoteAgentPresets } from '@tarnel-ai/tovu-api-remotes/client'
import { failureText, Icon, type Translate, useObservable } from '@tarnel-ai/tovu-client-ui-renderer/client'
import { type FormEvent, useEffect, useState } from 'react'
import type { Account } from './account.ts'
import type { DesktopServices } from './desktop.ts'

type Texts = { t: Translate<'market'> }

/**
 * Accepts undefined so that callers can pass their failure state without a check. The element
 * appears only with a text, and its role makes screen readers announce it.
 */
function Alert({ text }: { text: string | undefined }) {
  return text ? (
    <p className="tn_alert" role="alert">
      {text}
    </p>
  ) : null
}

export function AgentList({
  presets,
  chat,
  t,
}: Texts & { presets: RemoteAgentPresets; chat: DesktopServices['desktopChatLaunch'] }) {
  // Stays empty while loading and after a failure, so the list itself does not tell the two apart;
  // only `failure` does.
  const [agents, setAgents] = useState<PresetRow[]>([])
  const [failure, setFailure] = useState<string>()
  // `void` makes the effect return undefined, since React would take a returned promise for a
  // cleanup function. The list is loaded again only when `presets` is another object.
  useEffect(() => void presets.list().then(setAgents, (cause) => setFailure(failureText(cause))), [presets])
  // Only the create button passes a draft, together with the `builder` preset. A listed agent
  // starts with its own id and no draft.
  const launch = async (preset: string, draft?: string) => {
    const result = await chat.launch({ preset, draft })
    // The launch has closed this surface by now.
    if (result.kind === 'failed') console.warn(result.reason)
  }
  return (
    <div className="tn_market">
      <header>
        <h1>{t('agents')}</h1>
        <button
          type="button"
          className="tn_button"
          data-primary
          onClick={() => launch('builder', t('createDraft'))}
        >
          <Icon name="plus" size={16} />
          {t('create')}
        </button>
      </header>
      <p>{t('agentsIntro')}</p>
      <Alert text={failure} />
      <ul>
        {agents.map(({ id, name, description }) => (
          <li key={id}>
            <h2>{name}</h2>
            <p>{description}</p>
            <button type="button" className="tn_button" onClick={() => launch(id)}>
              {t('start')}
            </button>
          </li>
        ))}
      </ul>
    </div>
  )
}

export function SignInForm({ account, t }: Texts & { account: Account }) {
  const [isBusy, setBusy] = useState(false)
  const [failure, setFailure] = useState<string>()
  const submit = (event: FormEvent<HTMLFormElement>) => {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    // The fields are read at once, because `currentTarget` is set only while the event is being
    // handled.
    const fields = new FormData(event.currentTarget)
    // Disables the button until the sign-in settles; `finally` enables it again after success and
    // failure alike.
    setBusy(true)
    // What arrives in `catch` is a failed remote call or a token that names no user. Trouble after
    // that, such as a refused session report, is only logged by `signIn`.
    account
      .signIn(String(fields.get('username')), String(fields.get('password')))
      .catch((cause) => setFailure(failureText(cause)))
      .finally(() => setBusy(false))
  }
  return (
    <div className="tn_market">
      <form onSubmit={submit}>
        <h1>{t('signIn')}</h1>
        <label>
          {t('userName')}
          <input className="tn_field" name="username" autoComplete="username" required />
        </label>
        <label>
          {t('password')}
          <input
            className="tn_field"
            name="password"
            type="password"
            autoComplete="current-password"
            required
          />
        </label>
        <Alert text={failure} />
        <button type="submit" className="tn_button" data-primary disabled={isBusy}>
          {t('signIn')}
        </button>
      </form>
    </div>
  )
}

export function UserPanel({ account, server, t }: Texts & { account: Account; server: string | null }) {
  const { user } = useObservable(account)
  // A missing value is shown as a dash: a user without a display name still has the account name
  // in the second row, and signed out both rows show dashes.
  const facts = [
    [t('displayName'), user?.displayName],
    [t('userName'), user?.userName],
    [t('server'), server],
  ]
  return (
    <div className="tn_market">
      <h1>{t('profile')}</h1>
      <dl>
        {facts.map(([label, value]) => (
          <div key={label}>
            <dt>{label}</dt>
            <dd>{value ?? '—'}</dd>
          </div>
        ))}
      </dl>
    </div>
  )
}
