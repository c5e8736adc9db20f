/*
 * Lists the profiles as cards, and lets the user select, create and delete them. Each action runs
 * through `page.run`. Creating and deleting replace the shared view with the one the API returns,
 * while selecting may announce a restart. Which card is asking for confirmation is kept in the
 * group, not in the card.
 */
import { type FormEvent, type MouseEvent, useState } from 'react'
import type { DesktopProfileView } from '../answers.ts'
import { Choice, Choices, Group, Notice } from './controls.tsx'
import type { GroupProps } from './state.ts'

const MAX_TYPED_NAME_LENGTH = 128

/** The control lies inside the card, which a click would choose. */
const keepFromCard = (event: MouseEvent) => event.stopPropagation()

interface DeleteControlProps extends GroupProps {
  readonly name: string
  readonly pending: boolean
  setPending(name: string | undefined): void
}

/**
 * Deletes in two steps: the first click only marks the name as pending, and the button shown then
 * does the deletion. `setPending` holds one name for all cards, so asking on one card withdraws
 * the question on another.
 */
function DeleteControl({ page, t, name, pending, setPending }: DeleteControlProps) {
  const remove = () =>
    page.run('delete-profile', async () => {
      page.setView(await page.api.deleteProfile(name))
      // Reached only after a successful deletion. After a failure the question stays open for
      // another try.
      setPending(undefined)
    })
  return (
    // biome-ignore lint/a11y: the handler only keeps clicks from the card
    <div
      className="tovuDesktopSettingsDelete"
      onClick={keepFromCard}
      {...(pending && { role: 'group', 'aria-label': t('confirmDeleteProfile') })}
    >
      {pending && (
        <>
          <small>{t('deleteProfileWarning')}</small>
          <button type="button" className="tovuDesktopSettingsButton" data-danger onClick={remove}>
            {t('confirmDeleteProfile')}
          </button>
        </>
      )}
      {/* One button for asking and for cancelling, so that the focus stays on it. */}
      <button
        type="button"
        className="tovuDesktopSettingsButton"
        onClick={() => setPending(pending ? undefined : name)}
      >
        {t(pending ? 'cancelDeleteProfile' : 'deleteProfile')}
      </button>
    </div>
  )
}

function CreationForm({ page, t }: GroupProps) {
  const [typed, setTyped] = useState('')
  // Surrounding spaces do not count: ` old ` creates `old`, and spaces alone give an empty name,
  // which keeps the button disabled.
  const name = typed.trim()
  function submit(event: FormEvent): void {
    // Without this the browser would submit the form itself and load a new page.
    event.preventDefault()
    if (!name) return
    void page.run('create-profile', async () => {
      page.setView(await page.api.createProfile(name))
      // The field is cleared only on success, so a rejected name stays there to be corrected.
      setTyped('')
    })
  }
  return (
    <form className="tovuDesktopSettingsForm" onSubmit={submit}>
      <label>
        {t('profileName')}
        <input
          value={typed}
          maxLength={MAX_TYPED_NAME_LENGTH}
          autoComplete="off"
          placeholder={t('profileNamePlaceholder')}
          disabled={page.locked}
          onChange={(event) => setTyped(event.target.value)}
        />
      </label>
      <button type="submit" className="tovuDesktopSettingsButton" disabled={!name || page.locked}>
        {t(page.busy === 'create-profile' ? 'creatingProfile' : 'create')}
      </button>
    </form>
  )
}

export function ProfileGroup({ page, t }: GroupProps) {
  const { view, locked } = page
  // The cards drop their delete controls while the page is locked. Since the name is kept here, an
  // open question comes back after the operation.
  const [pendingDeletion, setPendingDeletion] = useState<string>()

  const select = (name: string) =>
    page.run('select-profile', async () => {
      if ((await page.api.selectProfile(name)).restartRequired) page.announceRestart()
    })

  // The text calls a profile ready only if it exists, is Web capable and is selectable, but
  // whether the card can be chosen depends on `selectable` and the lock alone. The current profile
  // and a locked page offer no deletion.
  function card({ name, exists, webCapable, selectable, deletable }: DesktopProfileView) {
    const current = name === view?.current
    return (
      <Choice
        key={name}
        title={name}
        body={t(exists && webCapable && selectable ? 'profileReady' : 'profileUnavailable')}
        status={current ? t('activeProfile') : undefined}
        selected={current}
        disabled={!selectable || locked}
        onChoose={() => select(name)}
      >
        {deletable && !current && !locked && (
          <DeleteControl
            page={page}
            t={t}
            name={name}
            pending={name === pendingDeletion}
            setPending={setPendingDeletion}
          />
        )}
      </Choice>
    )
  }

  // The loading text and the retry appear only while there is no view. Once one was read, the
  // cards stay.
  return (
    <Group name="profile" title={t('profileTitle')} intro={t('profileIntro')}>
      {view && (
        <>
          <Choices label={t('profileTitle')}>{view.profiles.map(card)}</Choices>
          <CreationForm page={page} t={t} />
        </>
      )}
      {!view && page.busy === 'load' && <small>{t('loading')}</small>}
      {!view && page.loadFailed && (
        <div className="tovuDesktopSettingsRow">
          <Notice alert>{t('unavailable')}</Notice>
          <button type="button" className="tovuDesktopSettingsButton" onClick={page.load}>
            {t('retry')}
          </button>
        </div>
      )}
    </Group>
  )
}
