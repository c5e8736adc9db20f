/*
 * Drives a whole recovery session through its user actions and checks what the user would see: the
 * pages loaded, the dialogs opened and the final result. `openAssistant` joins a real
 * AssistantSession to a fake desktop surface and fake data actions, starts `run()` and returns
 * once the first page is in. The tests then send actions through `handleRecoveryAction`, steer
 * them by the button that `showDialog` answers, and read the growing `pages` list. A session that
 * has ended ignores further actions, so each ending needs a session of its own.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { permissions, temporaryFolder } from '../../../testing/files.ts'
import { recoverableProfile } from '../../../testing/recovery.ts'
import type {
  DesktopStartupRecoveryAction,
  DesktopStartupRecoveryViewModel,
} from '../../contracts/recovery.ts'
import { UnfinishedResetError } from '../../homes/factory-reset.ts'
import type { DesktopDialogOptions } from '../../local-windows/dialog/dialog-state.ts'
import type { DesktopStartupRecoveryWindowOptions } from '../capabilities.ts'
import { handleRecoveryAction } from './actions.ts'
import { AssistantSession } from './session.ts'

/**
 * Indexes into a dialog's `buttons`, as `showDialog` completes with them: for Uninstall,Cancel a 0
 * goes ahead and a 1 declines.
 */
const [CONFIRM, CANCEL] = [0, 1]

async function openAssistant(options: Partial<DesktopStartupRecoveryWindowOptions> = {}) {
  const pages: DesktopStartupRecoveryViewModel[] = []
  const data = {
    currentDirectory: '/data/home',
    usingDefaultDirectory: false,
    // Makes the default-directory action offer to create the folder, which is why the tests below
    // expect the button "Create and restart" and `true` for `createIfMissing`.
    defaultDirectoryMissing: () => true,
    changeDirectory: vi.fn(async (_target: string, _signal: AbortSignal) => {}),
    restoreDefaultDirectory: vi.fn(async () => {}),
    resetDirectory: vi.fn(async () => {}),
  }
  const surface = {
    load: async (model: DesktopStartupRecoveryViewModel) => void pages.push(model),
    showDialog: vi.fn(async (_dialog: DesktopDialogOptions) => CONFIRM),
    chooseFolder: async () => '/chosen',
    showInFolder: vi.fn(),
    openPath: vi.fn(async () => ''),
  }
  const session = new AssistantSession(
    {
      locale: 'en',
      failureStage: 'host-boot',
      failureDetail: 'boom',
      // Never settles, so the archive that `run()` starts by itself stays pending. If it settled,
      // the session would render again and the tests that compare exact pages would see one too
      // many.
      exportDiagnostics: () => new Promise(() => {}),
      dataActions: data,
      ...options,
    },
    surface,
  )
  // Not awaited, because it settles only when the session ends. It is handed out inside an object,
  // since an async function that returned the promise itself would wait for it.
  const result = session.run()
  await vi.waitFor(() => expect(pages).not.toEqual([]))
  return {
    session,
    result,
    pages,
    data,
    surface,
    dialogs: () => surface.showDialog.mock.calls.flat(),
    act: (action: DesktopStartupRecoveryAction) => handleRecoveryAction(session, action),
  }
}

test('changes nothing when a confirmation is declined, and makes Cancel the default of each', async () => {
  const { controller, idOf, hooks } = await recoverableProfile()
  const enterSafeMode = vi.fn()
  const { act, surface, dialogs, data, session, pages } = await openAssistant({ controller, enterSafeMode })
  // Replaces the default answer for every dialog of this test, so each action gets as far as its
  // question and no further.
  surface.showDialog.mockResolvedValue(CANCEL)
  await act({ action: 'preview-uninstall', id: idOf('broken') })
  await act({ action: 'preview-checkpoint', id: 'slot-1' })
  await act({ action: 'enter-safe-mode' })
  await act({ action: 'begin-change-data-directory' })
  await act({ action: 'restore-default-data-directory' })
  await act({ action: 'factory-reset' })
  await act({ action: 'restart' })

  // An array in a template string is joined with commas, so each line shows the dialog's type and
  // its buttons in order.
  expect(dialogs().map(({ type, buttons }) => `${type}: ${buttons}`)).toEqual([
    'warning: Uninstall,Cancel',
    'question: Roll Back,Cancel',
    'question: Restart in Safe Mode,Cancel',
    'question: Continue,Cancel',
    'question: Create and restart,Cancel',
    'warning: Reset and reinstall,Cancel',
    'question: Restart,Cancel',
  ])
  for (const dialog of dialogs()) expect(dialog).toMatchObject({ defaultId: CANCEL, cancelId: CANCEL })
  for (const change of [
    ...Object.values(hooks),
    enterSafeMode,
    data.restoreDefaultDirectory,
    data.resetDirectory,
  ])
    expect(change).not.toHaveBeenCalled()
  // Declining the folder change must leave the editor closed, which the list of untouched
  // functions above does not cover.
  expect(pages.at(-1)).toMatchObject({ restartReady: false, dataDirectory: { editing: false } })
  // The signal aborts only in `end()`, so this shows that the declined restart and Safe Mode did
  // not close the session.
  expect(session.signal.aborted).toBe(false)
})

test('removes a plugin in the busy state, asks once for a double click, and announces it once', async () => {
  const { controller, idOf } = await recoverableProfile()
  const { act, pages, surface } = await openAssistant({ controller })
  // Answers one turn of the event loop later, so the dialog is still open when the second click
  // reaches `ask()`, which then returns undefined instead of opening another.
  surface.showDialog.mockImplementation(() => nextTurn(CONFIRM))
  await Promise.all([
    act({ action: 'preview-uninstall', id: idOf('broken') }),
    act({ action: 'preview-uninstall', id: idOf('broken') }),
  ])
  expect(surface.showDialog).toHaveBeenCalledOnce()
  await act({ action: 'show-diagnostics' })
  // One row for each page: the first one, the busy one that `whileBusy` renders before the
  // removal, the result with its notice, and the page after the next action, where the notice is
  // gone.
  expect(pages.map(({ busy, notice }) => [busy, notice?.title])).toEqual([
    [false, undefined],
    [true, undefined],
    [false, 'broken'],
    [false, undefined],
  ])
  // Unlike the notice, `restartReady` stays set on later pages, because the change still waits for
  // the next start.
  expect(pages.at(-1)).toMatchObject({ activeTab: 'plugins', restartReady: true })
  expect(JSON.stringify(pages.at(-1)?.snapshot)).not.toContain('broken')
})

test('explains a failed rollback and stays open', async () => {
  const { controller, hooks } = await recoverableProfile()
  // A bare string instead of an Error, to show that any rejected value ends up as readable
  // technical detail in the dialog.
  hooks.afterCheckpointRestore.mockRejectedValue('registry unreachable')
  const { act, dialogs, pages } = await openAssistant({ controller, locale: 'zh' })
  await act({ action: 'preview-checkpoint', id: 'slot-1' })
  expect(dialogs().at(-1)).toMatchObject({
    title: '回滚失败',
    presentation: 'diagnostic',
    buttons: ['关闭'],
    detail:
      '操作阶段: Profile 依赖重建\n错误代码: operation-failed\n\nUnable to apply the Desktop recovery operation.\n\n技术详情\nregistry unreachable',
  })
  // `whileBusy` clears the flag in its `finally`, and the failure skips `succeed()`, so no restart
  // is offered for a rollback that did not finish.
  expect(pages.at(-1)).toMatchObject({ busy: false, restartReady: false, notice: { tone: 'error' } })
})

test('changes the data directory only from the open editor, and keeps the draft after a failure', async () => {
  const { act, data, pages, dialogs, result } = await openAssistant()
  const apply = () => act({ action: 'apply-data-directory', path: '  /new ' })
  // The editor is not open yet, so this attempt fails before it reaches `changeDirectory`; the
  // call list at the end holds only the two later attempts.
  await apply()
  expect(dialogs().at(-1)?.detail).toBe('Tovu data-directory change is not active.')

  await act({ action: 'browse-data-directory' })
  expect(pages.at(-1)?.dataDirectory).toMatchObject({ editing: true, draftDirectory: '/chosen' })
  // Fails only once, so that the same draft can be applied again without another visit to the
  // folder chooser.
  data.changeDirectory.mockRejectedValueOnce(new Error('not empty'))
  await apply()
  // The draft is now the trimmed path that was submitted, no longer the folder that was browsed
  // to.
  expect(pages.at(-1)?.dataDirectory).toMatchObject({ editing: true, draftDirectory: '/new' })
  await apply()
  expect(await result).toBe('restart')
  expect(data.changeDirectory.mock.calls.map(([target]) => target)).toEqual(['/new', '/new'])
})

test('ends with the result of a confirmed Safe Mode, default directory or reset', async () => {
  const enterSafeMode = vi.fn()
  const [safe, restored, reset] = [
    await openAssistant({ enterSafeMode }),
    await openAssistant(),
    await openAssistant(),
  ]
  await safe.act({ action: 'enter-safe-mode' })
  await restored.act({ action: 'restore-default-data-directory' })
  await reset.act({ action: 'factory-reset' })
  expect([await safe.result, await restored.result, await reset.result]).toEqual([
    'safe-mode',
    'restart',
    'restart',
  ])
  expect(enterSafeMode).toHaveBeenCalledOnce()
  // The second argument follows from `defaultDirectoryMissing()`, which the fake answers with
  // true.
  expect(restored.data.restoreDefaultDirectory).toHaveBeenCalledWith(expect.any(AbortSignal), true)
  expect(reset.data.resetDirectory).toHaveBeenCalledOnce()
  expect(reset.dialogs()[0]?.detail).toContain('\n\n/data/home\n\n')
})

test('says where the data is after a reset that failed, before and after the trash took it', async () => {
  const { act, data, dialogs } = await openAssistant()
  // The error's class decides the message: a plain Error means that the home is still in place, an
  // UnfinishedResetError that it has already been moved to the trash.
  for (const cause of [new Error('no trash'), new UnfinishedResetError('disk full')]) {
    data.resetDirectory.mockRejectedValueOnce(cause)
    await act({ action: 'factory-reset' })
  }
  // Each reset first asks with a warning dialog, so the filter leaves just the two failure
  // dialogs.
  expect(dialogs().filter(({ type }) => type === 'error')).toMatchObject([
    { message: expect.stringContaining('was not changed'), detail: 'no trash' },
    { message: expect.stringContaining('is in the Trash'), detail: 'disk full' },
  ])
})

test('shares one archive, tries again after a failure and lets the user see that failure', async () => {
  const exportDiagnostics = vi.fn<() => Promise<string>>().mockRejectedValue(new Error('disk full'))
  const { act, pages, surface } = await openAssistant({ exportDiagnostics })
  // The first attempt is the one that `run()` starts without any click; its failure has to be on
  // the page before the user tries again.
  await vi.waitFor(() => expect(pages.at(-1)?.diagnostics.status).toBe('failed'))
  await act({ action: 'export-diagnostics' })
  expect(pages.at(-1)?.notice?.title).toBe('Diagnostic archive')

  exportDiagnostics.mockResolvedValue('/diagnostics/one.zip')
  await Promise.all([act({ action: 'export-diagnostics' }), act({ action: 'export-diagnostics' })])
  await act({ action: 'export-diagnostics' })
  await act({ action: 'show-diagnostics' })
  // One call from `run()`, one from the retry that failed, and one shared by the double click. The
  // export after that reuses the saved archive.
  expect(exportDiagnostics).toHaveBeenCalledTimes(3)
  expect(pages.at(-1)?.diagnostics).toEqual({ status: 'saved', filename: 'one.zip' })
  expect(surface.showInFolder).toHaveBeenCalledWith('/diagnostics/one.zip')
})

test('starts nothing while quit waits for the archive', async () => {
  const archive = Promise.withResolvers<string>()
  const { act, data, result, session } = await openAssistant({ exportDiagnostics: () => archive.promise })
  // Its dialog is already open when quit begins. The yes arrives afterwards and no longer counts,
  // because `confirm()` checks again whether the session is idle.
  const askedBefore = act({ action: 'factory-reset' })
  // Awaiting this would hang the test, since quit completes only when the archive does.
  void act({ action: 'quit' })
  await Promise.all([askedBefore, act({ action: 'factory-reset' })])
  // The export runs on this same signal, so aborting before the archive is complete would cancel
  // the very work that quit waits for.
  expect(session.signal.aborted).toBe(false)
  archive.resolve('/one.zip')
  expect(await result).toBe('quit')
  expect(data.resetDirectory).not.toHaveBeenCalled()
})

test('creates a missing settings document for the user, and leaves an existing one alone', async () => {
  // The test never creates the `home` folder, so opening the document has to cope with a missing
  // parent as well.
  const settingsDocument = join(temporaryFolder(), 'home', 'settings.yaml')
  const { act, surface, pages } = await openAssistant({
    configurationPaths: {
      settingsDocument,
      profilePatch: '/p',
      profileManifest: '/m',
      profileDirectory: '/d',
    },
  })
  await act({ action: 'open-settings-document' })
  // Readable and writable by the owner alone.
  expect(permissions(settingsDocument)).toBe(0o600)
  // Content that the action would not write itself, so an overwrite on the second opening would
  // show.
  writeFileSync(settingsDocument, 'mine: 1')
  await act({ action: 'open-settings-document' })
  expect([readFileSync(settingsDocument, 'utf8'), pages.at(-1)?.notice]).toEqual(['mine: 1', undefined])

  // `openPath` reports a failure as text instead of rejecting, and that text must still lead to an
  // error notice.
  surface.openPath.mockResolvedValue('no application')
  await act({ action: 'open-profile-patch' })
  expect(pages.at(-1)?.notice?.tone).toBe('error')
})
