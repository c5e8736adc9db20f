// The desktop around the application: its screen, its theme, its file manager and its crash reporter.
import { EventEmitter } from 'node:events'
import { existsSync } from 'node:fs'
import { cp, mkdir, rename, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { DATA_HOME, HAS_DISPLAY } from '../process/environment.ts'
import { records } from './records.ts'
import { complete, type Subset } from './surface.ts'

export const WORK_AREA: Electron.Rectangle = { x: 0, y: 0, width: 1920, height: 1080 }

/**
 * Whatever point or rectangle is asked about, the answer is this one display. The rectangles are
 * spread into new objects, so a caller that changes its result does not move `WORK_AREA`.
 */
function onlyDisplay(): Pick<
  Electron.Display,
  'id' | 'bounds' | 'workArea' | 'workAreaSize' | 'scaleFactor'
> {
  return complete('Display', {
    id: 1,
    bounds: { ...WORK_AREA },
    workArea: { ...WORK_AREA },
    workAreaSize: { width: WORK_AREA.width, height: WORK_AREA.height },
    scaleFactor: 1,
  })
}

export const screen = complete('screen', {
  getPrimaryDisplay: onlyDisplay,
  getDisplayMatching: onlyDisplay,
  getDisplayNearestPoint: onlyDisplay,
} satisfies Partial<Record<keyof Electron.Screen, unknown>>)

class NativeTheme extends EventEmitter implements Subset<Electron.NativeTheme> {
  #source: Electron.NativeTheme['themeSource'] = 'system'

  get themeSource(): Electron.NativeTheme['themeSource'] {
    return this.#source
  }

  set themeSource(source) {
    // Setting the same value again is silent, so an `updated` listener that writes the current
    // value back does not start a loop.
    if (source === this.#source) return
    this.#source = source
    this.emit('updated')
  }

  get shouldUseDarkColors(): boolean {
    // `system` counts as light, because no theme of the real desktop is consulted.
    return this.#source === 'dark'
  }
}

complete('nativeTheme', NativeTheme.prototype)
// Every page listens.
export const nativeTheme = new NativeTheme().setMaxListeners(0)

/** No file manager opens, so a person at the display is told where to look. */
function reveal(path: string): void {
  records.opened.push(path)
  if (HAS_DISPLAY) console.log(`A file manager would now show ${path}`)
}

export const shell = complete('shell', {
  // The address is only recorded. No browser starts.
  async openExternal(url) {
    records.opened.push(url)
  },
  async openPath(path) {
    // A path that does not exist is never recorded as opened.
    const exists = existsSync(path)
    if (exists) reveal(path)
    // Electron hands the path to the Linux desktop, and never says what became of it.
    if (process.platform === 'linux') return new Promise(() => {})
    return exists ? '' : 'Failed to open path'
  },
  showItemInFolder: reveal,
  // Names that are taken get a number, starting at 2: a third `data` finds `data` and `data.2` in
  // the trash and becomes `data.3`.
  async trashItem(path) {
    const trash = join(DATA_HOME, 'Trash', 'files')
    await mkdir(trash, { recursive: true, mode: 0o700 })
    let target = join(trash, basename(path))
    for (let copy = 2; existsSync(target); copy++) target = join(trash, `${basename(path)}.${copy}`)
    await rename(path, target).catch(async (error: NodeJS.ErrnoException) => {
      // A rename cannot cross file systems and fails with `EXDEV`. Only then is the path copied,
      // and it is removed after the copy has succeeded, so a failed copy leaves the original in
      // place. Other errors, such as `ENOENT` for a missing path, reach the caller.
      if (error.code !== 'EXDEV') throw error
      await cp(path, target, { recursive: true, verbatimSymlinks: true })
      await rm(path, { recursive: true })
    })
  },
} satisfies Subset<Electron.Shell>)

export const crashReporter = complete('crashReporter', {
  start(options) {
    records.settings.crashReporter = options
  },
} satisfies Subset<Electron.CrashReporter>)
