/*
 * Starts the native shell as if in a Wayland session, opens four kinds of local window in its main
 * process, and polls the reported window list until each is visible.
 */
import { expect, test } from 'vitest'
import { startNativeShell } from '../../testing/native-shell.ts'

test('every local window appears where a hidden window is never ready to show', async (context) => {
  const { shell, main } = await startNativeShell(context, { XDG_SESSION_TYPE: 'wayland' })
  await main(`new DesktopDialogWindow({ title: 'T', message: 'M', buttons: ['OK'] }).run()
    new DesktopProfileSelectionWindow({ locale: 'en', profileActions: { list: () => [] } }).run()
    new DesktopStartupRecoveryWindow({ locale: 'en', failureStage: 'host-boot', failureDetail: 'boom',
      exportDiagnostics: () => new Promise(() => {}) }).run()
    runtime.openProfileCreateWindow({ onSubmit() {} })`)
  // Asked anew on each poll, since every window turns visible in its own time.
  const visible = async () => (await shell.state()).windows.map((window) => window.visible)
  await expect.poll(visible, { timeout: 30_000 }).toEqual([true, true, true, true])
})
