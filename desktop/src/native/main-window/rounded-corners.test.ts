import { join } from 'node:path'
import { expect, test } from 'vitest'
import { requireWindows } from '../../../testing/wine.ts'

test("reaches the window by its handle's value, and logs a failure instead of throwing", async (context) => {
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
