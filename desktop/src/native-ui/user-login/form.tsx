/*
 * Signs a user in by navigation: submit puts the name and the password into an action address, and
 * the outcome comes back as page events, not as a response. The phase ties the two together:
 * submitting moves it from form to sent, the progress event to progress, and the error event back
 * to form with a message. Outside form, the fields, the check box and the button are disabled. On
 * its way out, submit also stores or clears the remembered account.
 */
import { LogIn } from 'lucide-react'
import { type ChangeEvent, type FormEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import {
  type DesktopLoginWindowCopy,
  USER_LOGIN_EVENTS,
  userLoginActionUrl,
} from '../../contracts/user-login.ts'
import { Alert } from '../shared/kit/alert.tsx'
import { Button } from '../shared/kit/button.tsx'
import { Checkbox } from '../shared/kit/checkbox.tsx'
import { Input } from '../shared/kit/input.tsx'
import { ShellBrand } from '../shared/shell-page.tsx'
import { usePageEvent } from '../shared/use-page-event.ts'
import { forgetAccount, rememberAccount } from './remembered-account.ts'

const MAX_FIELD_LENGTH = 255

interface LoginFormProps {
  readonly copy: DesktopLoginWindowCopy
  readonly product: string
  readonly logo: string | null
  readonly remembered: string | undefined
}

/** After a successful sign-in it hears nothing more, and stays disabled until the product's page replaces it. */
export function LoginForm({ copy, product, logo, remembered }: LoginFormProps) {
  const [account, setAccount] = useState(remembered ?? '')
  const [password, setPassword] = useState('')
  // Compared with undefined, not tested for truth: recallAccount can report that the user chose to
  // be remembered though no name is stored, and the box must then still be ticked.
  const [remember, setRemember] = useState(remembered !== undefined)
  const [error, setError] = useState('')
  // The sent phase only locks the form; progress also changes the texts and drops the button's
  // icon.
  const [phase, setPhase] = useState<'form' | 'sent' | 'progress'>('form')
  const passwordField = useRef<HTMLInputElement>(null)
  const busy = phase !== 'form'

  usePageEvent(USER_LOGIN_EVENTS.progress, () => setPhase('progress'))
  usePageEvent(USER_LOGIN_EVENTS.error, (message) => {
    if (typeof message !== 'string') return
    // At once, since a field that is still disabled takes no focus.
    flushSync(() => {
      setError(message)
      setPhase('form')
    })
    passwordField.current?.focus()
  })

  function submit(event: FormEvent): void {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault()
    if (busy) return
    // Only the name is trimmed, so a name of blanks counts as missing, while spaces in a password
    // are sent as typed.
    const username = account.trim()
    if (!username || !password) {
      setError(copy.empty)
      return
    }
    setPhase('sent')
    setError('')
    // Done on sending, not on success, so the choice is kept even when the sign-in is then
    // refused.
    if (remember) rememberAccount(username)
    else forgetAccount()
    location.assign(userLoginActionUrl({ username, password }))
  }

  // What both fields share. Typing in either one clears the error, which was about the earlier
  // input.
  const field = (set: (text: string) => void) => ({
    className: 'h-9',
    maxLength: MAX_FIELD_LENGTH,
    disabled: busy,
    onChange(event: ChangeEvent<HTMLInputElement>) {
      set(event.target.value)
      setError('')
    },
  })

  return (
    <form className="tovuShellLogin m-auto text-sm shadow-xl shadow-black/5" noValidate onSubmit={submit}>
      <ShellBrand logo={logo} heading={product || copy.heading} />
      <p className="text-center text-muted-foreground">
        {phase === 'progress' ? copy.submitting : copy.description}
      </p>

      <label htmlFor="account" className="mt-4 font-medium">
        {copy.usernameLabel}
      </label>
      <Input
        id="account"
        autoFocus
        autoComplete="off"
        spellCheck={false}
        placeholder={copy.usernamePlaceholder}
        value={account}
        {...field(setAccount)}
      />
      <label htmlFor="password" className="mt-2 font-medium">
        {copy.passwordLabel}
      </label>
      <Input
        id="password"
        ref={passwordField}
        type="password"
        placeholder={copy.passwordPlaceholder}
        value={password}
        {...field(setPassword)}
      />
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the check box renders the input */}
      <label className="mt-2 flex items-center gap-2 self-start">
        <Checkbox checked={remember} disabled={busy} onCheckedChange={setRemember} />
        记住我
      </label>

      {error && (
        <Alert variant="destructive" aria-live="polite" className="mt-2 wrap-anywhere select-text">
          {error}
        </Alert>
      )}
      <Button type="submit" className="mt-3 h-9" disabled={busy}>
        {phase !== 'progress' && <LogIn aria-hidden="true" />}
        {phase === 'progress' ? copy.submitting : copy.submit}
      </Button>
    </form>
  )
}
