/*
 * Checks the two folder requests against canned answers, and the installation of the page globals
 * against a plain object in place of the window. No browser or native chooser is involved.
 */
import { expect, test } from 'vitest'
import {
  type DesktopDirectoryPickerWindow,
  installDesktopDirectoryPickerBridge,
  requestDesktopDirectory,
  requestDesktopDirectoryValidation,
} from './directory-picker.ts'

const answering =
  (body: unknown, status = 200) =>
  async () =>
    Response.json(body, { status })

// A bad status and a good status with the wrong shape must give different messages. The text "no"
// is refused too, although it would be truthy.
test('tells a failed call from a malformed answer', async () => {
  await expect(requestDesktopDirectory(answering({}, 500))).rejects.toThrow(
    'could not open the system folder picker',
  )
  await expect(requestDesktopDirectory(answering({}))).rejects.toThrow(
    'invalid response from the system folder picker',
  )
  await expect(requestDesktopDirectoryValidation('', answering({}, 400))).rejects.toThrow(
    'could not validate',
  )
  await expect(requestDesktopDirectoryValidation('D:\\', answering({ allowed: 'no' }))).rejects.toThrow(
    'invalid workspace validation response',
  )
})

test('puts back what it found, unless something else has taken a global since', () => {
  const [earlier, later] = [async () => null, async () => true]
  const target: DesktopDirectoryPickerWindow = { __TOVU_DESKTOP_PICK_DIRECTORY__: earlier }
  // Installed and disposed at once: the earlier picker returns, and the validator's key is gone
  // altogether, which `toStrictEqual` would notice.
  installDesktopDirectoryPickerBridge(target)()
  expect(target).toStrictEqual({ __TOVU_DESKTOP_PICK_DIRECTORY__: earlier })

  const dispose = installDesktopDirectoryPickerBridge(target)
  target.__TOVU_DESKTOP_VALIDATE_DIRECTORY__ = later
  dispose()
  expect(target).toStrictEqual({
    __TOVU_DESKTOP_PICK_DIRECTORY__: earlier,
    __TOVU_DESKTOP_VALIDATE_DIRECTORY__: later,
  })
})
