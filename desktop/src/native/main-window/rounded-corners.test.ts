/*
 * Tests the corner request from two sides: once against a real window, through a fixture evaluated
 * by the Windows helper, and once for where the log file ends up.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'
import { requireWindows } from '../../../testing/wine.ts'
import { applyWindowsRoundedCorners } from './rounded-corners.ts'

test("reaches the window by its handle's value, and logs a failure instead of throwing", async (context) => {
  // The fixture's two attempts are expected to give one issued request and one failure. The first
  // writes a line before and a line after the request, the second a single failure line.
  const windows = await requireWindows(context)
  const result = await windows.evaluate(
    join(import.meta.dirname, 'fixtures', 'round-a-window.js'),
    'roundAWindow',
  )
  // Given the buffer's address, the system would find no window and report a style of 0.
  expect(result).toEqual({
    issued: [true, false],
    log: [
      expect.stringMatching(
        /^\S+Z hwnd=[0-9a-f]{16} before: style=0x\w*cf0000 WS_CAPTION WS_THICKFRAME opaque backdrop=0/,
      ),
      expect.stringContaining('requested DWMWCP_ROUND -> style='),
      expect.stringContaining(' failed: '),
    ],
  })
})

test("logs beside an earlier release's data, which a folder of the current name would keep from moving", () => {
  const parent = temporaryFolder({ 'Tovu Desktop/kept': '' })
  // The log path is worked out at the first logged line and then kept for the whole process, so
  // the variable has to be set before the call.
  vi.stubEnv('APPDATA', parent)
  applyWindowsRoundedCorners({ getNativeWindowHandle: () => Buffer.alloc(8) }, 'win32')
  expect(readdirSync(parent, { recursive: true })).toEqual([
    'Tovu Desktop',
    'Tovu Desktop/kept',
    'Tovu Desktop/logs',
    'Tovu Desktop/logs/window-corners.log',
  ])
})
