/*
 * Offers the two states of `fr` as cards and reports how saving the choice went. The choice runs
 * as `select-fr`, for which the page state keeps a status of its own, and the notices here follow
 * that status together with the restart state.
 */
import { Choice, Choices, Group, Notice } from './controls.tsx'
import { type GroupProps, RESTART_TEXTS } from './state.ts'

export function BridgeGroup({ page, t }: GroupProps) {
  const { api, view, restart, bridgeStatus, locked } = page
  // Both count as false while there is no view, or when the view has no `fr`.
  const { requested = false, effective = false } = view?.fr ?? {}
  // Wanted but not running, as with `requested` true and `effective` false. The enabled card can
  // then be chosen again as a retry.
  const notLoaded = requested && !effective

  const choose = (enabled: boolean) =>
    page.run('select-fr', async () => {
      if (!api.selectFr) throw new Error('FR selection is unavailable')
      const { restartRequired } = await api.selectFr(enabled)
      // Only the request changes here. `effective` keeps its last read value, because saving does
      // not show that the bridge runs.
      page.setView((shown) => shown && { ...shown, fr: { requested: enabled, effective } })
      if (restartRequired) page.announceRestart()
    })

  return (
    <Group name="fr" title={t('frTitle')} intro={t('frIntro')}>
      {notLoaded && restart === 'none' && <Notice>{t('frLoadFailed')}</Notice>}
      {bridgeStatus === 'saving' && <Notice>{t('frSaving')}</Notice>}
      {bridgeStatus === 'failed' && <Notice alert>{t('frSaveFailed')}</Notice>}
      {bridgeStatus === 'saved' && (
        <Notice>{t(restart === 'none' ? 'frSaved' : RESTART_TEXTS[restart])}</Notice>
      )}
      {view && (
        <Choices label={t('frTitle')}>
          <Choice
            title={t('frDisabled')}
            body={t('frDisabledBody')}
            status={requested ? undefined : t('selected')}
            selected={!requested}
            disabled={locked}
            onChoose={() => choose(false)}
          />
          <Choice
            title={t('frEnabled')}
            body={t('frEnabledBody')}
            badge={t('beta')}
            status={requested ? t(notLoaded ? 'retryFr' : 'selected') : undefined}
            selected={requested}
            reselectable={notLoaded}
            disabled={locked}
            onChoose={() => choose(true)}
          />
        </Choices>
      )}
    </Group>
  )
}
