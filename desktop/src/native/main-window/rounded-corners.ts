// Windows 11 leaves a window without a caption square unless asked. Whether it obeyed can only be told by
// reading the attribute back, so every attempt is logged.
import { appendFileSync, mkdirSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { dataFolderInUse } from '../../base/data-folder.ts'
import { errorMessage } from '../../contracts/errors.ts'

/**
 * Attribute numbers, style bits and indexes as the Windows API defines them. They are passed on
 * unchanged, so they must match the system's headers.
 */
const DWMWA_WINDOW_CORNER_PREFERENCE = 33
const DWMWA_SYSTEMBACKDROP_TYPE = 38
const DWMWCP_ROUND = 2
const GWL_STYLE = -16
const GWL_EXSTYLE = -20
const WS_CAPTION = 0x00c00000
const WS_THICKFRAME = 0x00040000
const WS_EX_LAYERED = 0x00080000
const ATTRIBUTE_SIZE = 4

export interface WindowCornerProbe {
  readonly style: number
  readonly exStyle: number
  readonly backdrop: number
  readonly cornerPreference: number
}

export type CornerPreferenceSetter = (handle: bigint, attribute: number, preference: number) => void

export interface WindowCornerBridge {
  readonly setCornerPreference: CornerPreferenceSetter
  probe(handle: bigint): WindowCornerProbe
}

/**
 * Both are filled on first use and then shared by all windows of the process.
 */
let loadedBridge: WindowCornerBridge | undefined
let logPath: string | undefined

/** Returns whether the request was issued. Never throws: square corners are no reason to lose the window. */
export function applyWindowsRoundedCorners(
  window: { getNativeWindowHandle(): Buffer },
  platform: string = process.platform,
  bridge = platform === 'win32' ? systemBridge() : undefined,
): boolean {
  if (platform !== 'win32') return false
  if (!bridge) {
    log('bridge unavailable: the foreign-function layer or dwmapi failed to load')
    return false
  }
  try {
    // The buffer holds the handle. Passed as it is, the system would get the buffer's address instead.
    const bytes = window.getNativeWindowHandle()
    // The handle is as wide as a pointer: eight bytes in a 64-bit process, four in a 32-bit one.
    // The bytes 2a 01 followed by six zeros give 0x12a, or 298, while the log line shows them in
    // memory order.
    const handle = bytes.length >= 8 ? bytes.readBigUInt64LE() : BigInt(bytes.readUInt32LE())
    // Probing before and after the request lets the log show what changed.
    log(`hwnd=${bytes.toString('hex')} before: ${describeProbe(bridge.probe(handle))}`)
    bridge.setCornerPreference(handle, DWMWA_WINDOW_CORNER_PREFERENCE, DWMWCP_ROUND)
    log(`requested DWMWCP_ROUND -> ${describeProbe(bridge.probe(handle))}`)
    // True says only that the calls went through without throwing, not that the corners are round.
    return true
  } catch (cause) {
    log(`failed: ${errorMessage(cause)}`)
    return false
  }
}

/**
 * The style arrives as a signed 32-bit number, so `>>> 0` is needed to print a high bit as plain
 * hex instead of a minus sign. `WS_CAPTION` consists of two bits, and a window with just one of
 * them has no caption, hence the comparison with the whole mask; the other flags are single bits.
 */
function describeProbe({ style, exStyle, backdrop, cornerPreference }: WindowCornerProbe): string {
  return [
    `style=0x${(style >>> 0).toString(16)}`,
    (style & WS_CAPTION) === WS_CAPTION ? 'WS_CAPTION' : 'no-caption',
    style & WS_THICKFRAME ? 'WS_THICKFRAME' : 'no-thickframe',
    exStyle & WS_EX_LAYERED ? 'WS_EX_LAYERED' : 'opaque',
    `backdrop=${backdrop}`,
    `cornerPreference=${cornerPreference}`,
  ].join(' ')
}

function systemBridge(): WindowCornerBridge | undefined {
  try {
    // Assigned only when loading succeeds, so a failure is not remembered, while a working bridge
    // is reused.
    loadedBridge ??= loadBridge()
  } catch {
    // The next window tries again.
  }
  return loadedBridge
}

function loadBridge(): WindowCornerBridge {
  // Requiring the native module here, not importing it at the top, keeps other platforms from
  // loading it and lets a load failure end in the `catch` of `systemBridge`.
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
  const dwm = koffi.load('dwmapi.dll')
  const setAttribute = dwm.func(
    'int32_t __stdcall DwmSetWindowAttribute(uintptr_t, uint32_t, int32_t *, uint32_t)',
  )
  const getAttribute = dwm.func(
    'int32_t __stdcall DwmGetWindowAttribute(uintptr_t, uint32_t, int32_t *, uint32_t)',
  )
  const getWindowLong = koffi.load('user32.dll').func('int32_t __stdcall GetWindowLongW(uintptr_t, int32_t)')
  const readAttribute = (handle: bigint, attribute: number) => {
    // Zero-filled, so an attribute the system does not fill in reads as 0.
    const value = Buffer.alloc(ATTRIBUTE_SIZE)
    getAttribute(handle, attribute, value, ATTRIBUTE_SIZE)
    return value.readInt32LE()
  }
  return {
    // The API wants a pointer to the value and its size, so the preference goes into a one-element
    // array of four bytes.
    setCornerPreference: (handle, attribute, preference) =>
      setAttribute(handle, attribute, Int32Array.of(preference), ATTRIBUTE_SIZE),
    probe: (handle) => ({
      style: getWindowLong(handle, GWL_STYLE),
      exStyle: getWindowLong(handle, GWL_EXSTYLE),
      backdrop: readAttribute(handle, DWMWA_SYSTEMBACKDROP_TYPE),
      cornerPreference: readAttribute(handle, DWMWA_WINDOW_CORNER_PREFERENCE),
    }),
  }
}

function log(text: string): void {
  try {
    const root = process.env.APPDATA ?? process.env.HOME ?? process.cwd()
    // The folder is chosen once; later changes to the environment do not move the log.
    logPath ??= join(dataFolderInUse(root), 'logs', 'window-corners.log')
    mkdirSync(dirname(logPath), { recursive: true })
    appendFileSync(logPath, `${new Date().toISOString()} ${text}\n`)
  } catch {
    // The log must never break the window's set-up.
  }
}
