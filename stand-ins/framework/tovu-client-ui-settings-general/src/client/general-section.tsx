/*
 * Draws the page of general preferences as three selects, for language, appearance and transcript.
 * What each one shows comes from an observable and not from local state, so a choice stays
 * selected only once its source reports it. Saving goes through the matching scope, and one flag
 * shared by all three tells whether a save failed.
 */
import type { Language } from '@tarnel-ai/tovu-client-locale/client'
import { type LocaleProps, type Observable, useObservable } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { SettingsScope } from '@tarnel-ai/tovu-client-ui-settings/client'
import { useState } from 'react'

export interface GeneralInjected {
  /**
   * The language in use, read apart from the `locale` scope, which serves here only to save the
   * choice.
   */
  language: Observable<Language>
  locale: SettingsScope<{ preference: string }>
  theme: SettingsScope<{ preference: string }>
  chat: SettingsScope<{ transcriptView: string }>
}

export function GeneralSection({
  language,
  locale,
  theme,
  chat,
  t,
}: GeneralInjected & LocaleProps<'settings'>) {
  const [failed, setFailed] = useState(false)
  // Hooks run inside this literal, so its entries must keep their number and order from render to
  // render.
  const choices = [
    {
      label: t('language'),
      options: { zh: '中文', en: 'English' },
      value: useObservable(language),
      save: (value: string) => locale.set('preference', value),
    },
    {
      label: t('appearance'),
      options: { system: t('system'), light: t('light'), dark: t('dark') },
      value: useObservable(theme).value?.preference,
      save: (value: string) => theme.set('preference', value),
    },
    {
      label: t('transcript'),
      options: { normal: t('normal'), compact: t('compact') },
      value: useObservable(chat).value?.transcriptView,
      save: (value: string) => chat.set('transcriptView', value),
    },
  ]
  // Clears the message as a new save starts, so an earlier failure doesn't linger beside a later
  // choice.
  const report = (saving: Promise<void>) => {
    setFailed(false)
    saving.catch(() => setFailed(true))
  }
  return (
    <div className="tn_general">
      <h2>{t('general')}</h2>
      {failed && (
        <p className="tn_alert" role="alert">
          {t('saveFailed')}
        </p>
      )}
      {choices.map(({ label, options, value, save }) => (
        <label key={Object.keys(options).join()}>
          {label}
          <select className="tn_field" value={value} onChange={({ target }) => report(save(target.value))}>
            {Object.entries(options).map(([option, text]) => (
              <option key={option} value={option}>
                {text}
              </option>
            ))}
          </select>
        </label>
      ))}
    </div>
  )
}
