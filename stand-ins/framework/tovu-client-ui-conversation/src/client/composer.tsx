/*
 * Renders the message box with its workspace and send buttons. The draft lives in a store that the
 * caller passes in, while the failure message is the component's own state. Enter and the send
 * button both go through submit, which empties the draft at once and restores it if sending fails.
 */
import type { SessionRow } from '@tarnel-ai/tovu-api-remotes/client'
import {
  failureText,
  Icon,
  IconButton,
  type Store,
  type Translate,
  useObservable,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import { type DragEvent, type KeyboardEvent, useState } from 'react'

/** Only a desktop window can tell where a dropped file lies. */
const desktop: Window & { __TOVU_DESKTOP_FILE_PATH__?: { getPathForFile(file: File): string } } = window

function pathOf(file: File): string {
  try {
    // With || an empty path falls back to the file's name too, as does a missing bridge.
    return desktop.__TOVU_DESKTOP_FILE_PATH__?.getPathForFile(file) || file.name
  } catch {
    // The shell stand-in cannot tell either.
    return file.name
  }
}

interface ComposerProps {
  session: SessionRow
  draft: Store<string>
  send: (text: string) => Promise<void> | undefined
  chooseWorkspace: () => void
  t: Translate<'conversation'>
}

export function Composer({ session, draft, send, chooseWorkspace, t }: ComposerProps) {
  const text = useObservable(draft)
  const [failure, setFailure] = useState<string>()
  const canSend = text.trim() !== '' && !session.running

  const submit = () => {
    // Enter gets here even while the button is disabled, so the check is repeated.
    if (!canSend) return
    draft.set('')
    setFailure(undefined)
    send(text)?.catch((cause) => {
      // Reads the store again, since text is the value from before sending. Whatever was typed
      // meanwhile stays, behind the restored message.
      draft.set(text + draft.getSnapshot())
      setFailure(failureText(cause))
    })
  }
  const sendOnEnter = (event: KeyboardEvent) => {
    // While an input method is composing, Enter picks a candidate.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    // Keeps Enter from adding a line break to the draft.
    event.preventDefault()
    submit()
  }
  const addDroppedPaths = (event: DragEvent) => {
    const files = [...event.dataTransfer.files]
    // Dropped text carries no files and is left to the browser.
    if (files.length === 0) return
    event.preventDefault()
    // Each path gets its own line. With an empty draft the join starts with a line break, which
    // trimStart removes.
    draft.set([text, ...files.map(pathOf)].join('\n').trimStart())
  }

  return (
    <div className="tn_composer">
      <textarea
        aria-label={t('message')}
        placeholder={t('placeholder')}
        value={text}
        onChange={({ target }) => draft.set(target.value)}
        onKeyDown={sendOnEnter}
        onDrop={addDroppedPaths}
      />
      <div>
        <button
          type="button"
          className="tn_row"
          aria-label={t('workspace')}
          title={session.cwd}
          onClick={chooseWorkspace}
        >
          <Icon name="folder" size={16} />
          <span className="tn_clip">{session.cwd.split(/[\\/]/).filter(Boolean).at(-1) ?? session.cwd}</span>
        </button>
        {failure && (
          <p className="tn_alert" role="alert">
            {failure}
          </p>
        )}
        <IconButton icon="up" label={t('send')} data-primary disabled={!canSend} onClick={submit} />
      </div>
    </div>
  )
}
