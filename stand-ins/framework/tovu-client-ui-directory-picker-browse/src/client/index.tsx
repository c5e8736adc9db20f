/*
 * Offers a dialog for choosing a workspace folder, as the occupant of the conversation's directory
 * picker slot. Going to a folder changes the wanted path, which triggers a request for its
 * listing; the dialog then draws from the listing that arrived. A choice, from here or from the
 * desktop's own chooser, passes one common check before it is handed to `done`, while cancelling
 * calls `done` with nothing.
 */
import type { ClientConnection } from '@tarnel-ai/tovu-client-connection/client'
import type {} from '@tarnel-ai/tovu-client-ui-conversation/client'
import {
  addStyles,
  failureText,
  Icon,
  IconButton,
  type LocaleProps,
  type SlotProps,
  useEscapeKey,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { DirectoryListing } from '@tarnel-ai/tovu-host-directory-picker-browse/wire'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { useEffect, useState } from 'react'
import styles from './styles.scss'

declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface LocaleMap {
    'directory-picker': keyof typeof zh
  }
}

const zh = { title: '选择工作区', up: '上一级', native: '浏览…', cancel: '取消', choose: '使用此文件夹' }
const en = {
  title: 'Choose workspace',
  up: 'Parent folder',
  native: 'Browse…',
  cancel: 'Cancel',
  choose: 'Use this folder',
}

/** A desktop window may offer the system's chooser, and have a say in which folders are fit. */
const desktop: Window & {
  /**
   * Resolves to null when no folder was picked.
   */
  __TOVU_DESKTOP_PICK_DIRECTORY__?: () => Promise<string | null>
  /**
   * Only an answer of false turns a folder down.
   */
  __TOVU_DESKTOP_VALIDATE_DIRECTORY__?: (path: string) => Promise<boolean>
} = window

type PanelProps = SlotProps<'conversation.directory.picker'> &
  LocaleProps<'directory-picker'> & { connection: ClientConnection }

function BrowsePanel({ start, done, connection, t }: PanelProps) {
  // `wanted` is the folder asked for, `listing` the last one that arrived. They differ while a
  // request runs and after one fails, so the path shown and chosen stays at the last folder that
  // could be listed.
  const [wanted, browse] = useState(start)
  // Until the first answer the start folder stands in with no parent, which keeps the button for
  // going up disabled.
  const [listing, setListing] = useState<DirectoryListing>({ path: start, parent: null, directories: [] })
  const [failure, setFailure] = useState<unknown>()
  const cancel = () => done()
  useEscapeKey(cancel)
  useEffect(() => {
    // Clears the message of an earlier request, so that a failure on screen doesn't outlast a move
    // to another folder.
    setFailure(undefined)
    connection.call('directories.list', { path: wanted }).then(setListing, setFailure)
  }, [connection, wanted])

  // Null leaves the dialog open, and so does a folder that was turned down. Without a validator
  // the optional call gives undefined, which is not false, so the path is accepted.
  const take = async (path: string | null) => {
    if (path !== null && (await desktop.__TOVU_DESKTOP_VALIDATE_DIRECTORY__?.(path)) !== false) done(path)
  }
  // Undefined outside a desktop window that offers a chooser, and then the button for it is not
  // drawn.
  const pickNatively = desktop.__TOVU_DESKTOP_PICK_DIRECTORY__
  const { path, parent, directories } = listing
  return (
    <div className="tn_modal">
      <div className="tn_mask" aria-hidden="true" onClick={cancel} />
      <div className="tn_sheet tn_browse" role="dialog" aria-modal="true" aria-label={t('title')}>
        <h2>{t('title')}</h2>
        <header>
          <IconButton icon="up" label={t('up')} disabled={!parent} onClick={() => browse(parent ?? path)} />
          <span className="tn_clip">{path}</span>
        </header>
        <nav>
          {directories.map((directory) => (
            <button
              key={directory.path}
              type="button"
              className="tn_row"
              onClick={() => browse(directory.path)}
            >
              <Icon name="folder" size={16} />
              <span className="tn_clip">{directory.name}</span>
            </button>
          ))}
        </nav>
        {failure !== undefined && (
          <p className="tn_alert" role="alert">
            {failureText(failure)}
          </p>
        )}
        <footer>
          {pickNatively && (
            <button
              type="button"
              className="tn_button"
              onClick={() => pickNatively().then(take).catch(setFailure)}
            >
              {t('native')}
            </button>
          )}
          <button type="button" className="tn_button" onClick={cancel}>
            {t('cancel')}
          </button>
          <button
            type="button"
            className="tn_button"
            data-primary
            onClick={() => take(path).catch(setFailure)}
          >
            {t('choose')}
          </button>
        </footer>
      </div>
    </div>
  )
}

export const inject = ['slots', 'locale', 'connection']

export function apply(ctx: ClientContext): void {
  const { slots, connection } = ctx
  const name = 'conversation.directory.picker'
  ctx.effect(() => ctx.locale.register('directory-picker', { zh, en }))
  ctx.effect(() => addStyles(styles))
  // Registering directly would throw while the conversation has not declared this slot, so
  // `inject` waits for the declaration and registers again if it comes back.
  slots.inject(name, () =>
    slots.register({ name, locale: 'directory-picker', inject: () => ({ connection }) }, BrowsePanel),
  )
}
