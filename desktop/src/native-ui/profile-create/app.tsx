/*
 * Asks for the name of a new profile and answers by navigating to a private address, with either
 * the name or a cancellation. Errors come from two sides and share one place: an empty name is
 * caught here, and other refusals arrive later as page events. The page does not close itself
 * after submitting, so the form is still there with the typed name when such an event comes.
 */
import { Plus, X } from 'lucide-react'
import { useRef, useState } from 'react'
import { pageAnswerAddress } from '../../contracts/page-answer.ts'
import {
  type DesktopProfileCreateCopy,
  PROFILE_CREATE_ERROR_EVENT,
  PROFILE_CREATE_SCHEME,
  type ProfileCreateAction,
} from '../../contracts/profile-pages.ts'
import { onEnter } from '../shared/enter-key.ts'
import { Alert } from '../shared/kit/alert.tsx'
import { Button } from '../shared/kit/button.tsx'
import { Input } from '../shared/kit/input.tsx'
import { usePageEvent } from '../shared/use-page-event.ts'

const FIELD_ID = 'profile-name'

function answer(action: ProfileCreateAction): void {
  location.assign(pageAnswerAddress(PROFILE_CREATE_SCHEME, action))
}

export function ProfileCreateApp({ copy }: { readonly copy: DesktopProfileCreateCopy }) {
  const field = useRef<HTMLInputElement>(null)
  // Kept just as typed; trimming here would swallow the space between two words while the user is
  // typing.
  const [name, setName] = useState('')
  const [error, setError] = useState('')

  // The focus returns to the field so that the name can be corrected at once. An empty text takes
  // the error away.
  usePageEvent(PROFILE_CREATE_ERROR_EVENT, (detail) => {
    if (typeof detail !== 'string') return
    setError(detail)
    field.current?.focus()
  })

  // Both Enter and the button end up here. A name of spaces only gets the error, while ` Work ` is
  // sent as `Work`.
  function submit() {
    if (name.trim()) answer({ action: 'submit', name: name.trim() })
    else setError(copy.empty)
  }

  return (
    <main className="tovuNativeContent flex h-full flex-col gap-3 px-6 pb-5 text-sm">
      <header className="space-y-1">
        <h1 className="text-lg font-semibold">{copy.heading}</h1>
        <p className="text-muted-foreground">{copy.description}</p>
      </header>
      <div className="flex flex-col gap-1.5">
        <label htmlFor={FIELD_ID} className="font-medium">
          {copy.label}
        </label>
        <Input
          ref={field}
          id={FIELD_ID}
          autoFocus
          maxLength={255}
          placeholder={copy.placeholder}
          aria-invalid={error !== ''}
          value={name}
          onChange={(event) => {
            setName(event.target.value)
            // The error was about the previous text, so any edit removes it together with the
            // field's invalid mark.
            setError('')
          }}
          onKeyDown={onEnter(submit)}
        />
      </div>
      {error && (
        <Alert variant="destructive" aria-live="polite">
          {error}
        </Alert>
      )}
      <footer className="mt-auto flex justify-end gap-2">
        <Button variant="outline" onClick={() => answer({ action: 'cancel' })}>
          <X />
          {copy.cancel}
        </Button>
        <Button onClick={submit}>
          <Plus />
          {copy.submit}
        </Button>
      </footer>
    </main>
  )
}
