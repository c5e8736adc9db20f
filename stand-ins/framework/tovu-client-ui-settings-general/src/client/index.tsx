/*
 * Puts a settings button into the sidebar and opens a modal dialog from it. The dialog lists
 * whatever is registered in the `settings.section` slot and renders the entry whose id is
 * selected, so other plugins can add pages, and header controls through `settings.action`, without
 * a change here. `apply` hands the slot's entries to the dialog as an observable, and registers
 * the general page through that same slot.
 */
import {
  addStyles,
  Icon,
  IconButton,
  type LocaleProps,
  type Observable,
  type SlotEntry,
  type SlotProps,
  useEscapeKey,
  useObservable,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type {} from '@tarnel-ai/tovu-client-ui-sidebar/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { useState } from 'react'
import { type GeneralInjected, GeneralSection } from './general-section.tsx'
import styles from './styles.scss'
import { en, zh } from './texts.ts'

type SettingsProps = SlotProps<'sidebar.settings'> &
  LocaleProps<'settings'> & { sections: Observable<readonly SlotEntry[]> }

/**
 * Kept outside the component so that its identity is stable: React calls a ref again when the
 * function changes, and an inline one would take the focus back at every render. React passes null
 * on detaching.
 */
const takeFocus = (element: HTMLElement | null) => element?.focus()

function Dialog({ sections, renderSlot, t, close }: SettingsProps & { close: () => void }) {
  // Must equal the id under which `apply` registers the general page, or the dialog would open
  // with no page selected.
  const [shown, show] = useState<string | undefined>('general')
  useEscapeKey(close)
  return (
    <div className="tn_modal tn_overlay">
      <div className="tn_mask" aria-hidden="true" onClick={close} />
      <div className="tn_sheet tn_panel" role="dialog" aria-modal="true" aria-label={t('title')}>
        <nav>
          <h1>{t('title')}</h1>
          {useObservable(sections).map(({ options: { id, label } }) => (
            <button
              key={id}
              type="button"
              className="tn_row"
              ref={id === shown ? takeFocus : undefined}
              aria-current={id === shown}
              onClick={() => show(id)}
            >
              {label?.() ?? id}
            </button>
          ))}
        </nav>
        <section>
          <header>
            {renderSlot('settings.action', {})}
            <IconButton icon="close" label={t('close')} onClick={close} />
          </header>
          <div>{renderSlot('settings.section', {}, { key: shown })}</div>
        </section>
      </div>
    </div>
  )
}

/**
 * The dialog is mounted only while open, so its selection is dropped on closing and each opening
 * starts at the general page.
 */
function Settings(props: SettingsProps) {
  const [isOpen, setOpen] = useState(false)
  const title = props.t('title')
  return (
    <>
      <div className="tn_triggerRow">
        <button
          type="button"
          className="tn_row"
          aria-haspopup="dialog"
          aria-label={title}
          onClick={() => setOpen(true)}
        >
          <Icon name="sliders" />
          {!props.collapsed && title}
        </button>
      </div>
      {isOpen && <Dialog {...props} close={() => setOpen(false)} />}
    </>
  )
}

export const inject = ['slots', 'locale', 'settingsScope']

export function apply(ctx: ClientContext): void {
  const { slots, locale, settingsScope } = ctx
  ctx.effect(() => locale.register('settings', { zh, en }))
  ctx.effect(() => addStyles(styles))

  // React compares snapshots by identity, so `slots.entries` has to return the same array until
  // the slot changes.
  const sections: SettingsProps['sections'] = {
    getSnapshot: () => slots.entries('settings.section'),
    subscribe: (listener) => slots.subscribe('settings.section', listener),
  }
  const list = { kind: 'list', scope: 'root' } as const
  // Declares the two slots that the dialog renders; both are lists, as several plugins may fill
  // them.
  const children = { 'settings.section': list, 'settings.action': list }
  slots.inject('sidebar.settings', () =>
    slots.register(
      { name: 'sidebar.settings', locale: 'settings', children, inject: () => ({ sections }) },
      Settings,
    ),
  )

  const general: GeneralInjected = {
    language: locale.language,
    locale: settingsScope.bind('locale'),
    theme: settingsScope.bind('ui-theme'),
    chat: settingsScope.bind('ui-chat'),
  }
  // A function, so the text is looked up when the dialog draws its list and can follow a change of
  // language.
  const label = () => locale.bind('settings')('general')
  slots.inject('settings.section', () =>
    slots.register(
      { name: 'settings.section', id: 'general', locale: 'settings', label, inject: () => general },
      GeneralSection,
    ),
  )
}
