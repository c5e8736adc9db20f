/*
 * Implements Electron's app object for one process: names, paths, readiness, the instance lock and
 * the way to the end. The application has to be adopted before its name and version are right, and
 * becoming ready is what permits windows. Windows and app share their state through records, and
 * each destroyed window reports back here, which may start a quit. A quit asks the listeners,
 * closes the windows and asks once more before the process exits; the exit handler then cleans up
 * and starts a requested successor.
 */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { mkdirSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { closeBrowsers, runningBrowsers } from '../chromium/browser.ts'
import type { Application } from '../process/application.ts'
import { CONFIG_HOME, HOME, LOCALE } from '../process/environment.ts'
import { takeInstanceLock } from '../process/instance-lock.ts'
import { processMetrics } from '../process/metrics.ts'
import { unsupported } from '../unsupported.ts'
import { records } from './records.ts'
import { complete, createEvent, emitAllowed, type Subset } from './surface.ts'

/**
 * Relative to HOME; the empty entry gives HOME itself.
 */
const HOME_FOLDERS: Record<string, string> = {
  home: '',
  desktop: 'Desktop',
  documents: 'Documents',
  downloads: 'Downloads',
}

const dock = complete('app.dock', {
  setIcon(image) {
    records.settings.dockIcon = image
  },
} satisfies Subset<Electron.Dock>)

class App extends EventEmitter implements Subset<Electron.App, 'dock'> {
  name = 'Electron'
  readonly dock = process.platform === 'darwin' ? dock : undefined
  #application: Application | undefined
  readonly #paths = new Map<string, string>()
  readonly #whenReady = Promise.withResolvers<void>()
  #ready = false
  #hidden = false
  #quitting = false
  #releaseLock: (() => void) | undefined
  /**
   * The command line to start once this process has ended, or undefined for a plain exit.
   */
  #relaunch: string[] | undefined

  get isPackaged(): boolean {
    return this.#application?.packaged ?? false
  }

  getName(): string {
    return this.name
  }

  setName(name: string): void {
    this.name = name
  }

  getVersion(): string {
    return this.#application?.version ?? ''
  }

  getAppPath(): string {
    return this.#application?.root ?? ''
  }

  getPath(name: Parameters<Electron.App['getPath']>[0]): string {
    // The first answer is stored, so a later change of name does not move a path already asked
    // for. With the name A, userData ends in A and stays there after setName('B').
    const path = this.#paths.get(name) ?? this.#defaultPath(name)
    if (name === 'userData') mkdirSync(path, { recursive: true, mode: 0o700 })
    this.#paths.set(name, path)
    return path
  }

  setPath(name: string, path: string): void {
    this.#paths.set(name, path)
  }

  #defaultPath(name: string): string {
    if (name === 'appData') return CONFIG_HOME
    // Going through getPath lets an earlier setPath of appData move userData along with it.
    if (name === 'userData') return join(this.getPath('appData'), this.name)
    if (name === 'sessionData') return this.getPath('userData')
    if (name === 'crashDumps') return join(this.getPath('userData'), 'Crashpad')
    if (name === 'temp') return tmpdir()
    if (name === 'exe') return process.execPath
    const folder = HOME_FOLDERS[name]
    // The comparison is with undefined because the entry for home is an empty string, which is
    // valid.
    if (folder === undefined) throw unsupported(`app.getPath('${name}')`)
    return join(HOME, folder)
  }

  getLocale(): string {
    return this.#ready ? LOCALE : ''
  }

  getPreferredSystemLanguages(): string[] {
    return [LOCALE]
  }

  getAppMetrics(): Electron.ProcessMetric[] {
    return processMetrics(runningBrowsers().map((browser) => browser.pid))
  }

  isReady(): boolean {
    return this.#ready
  }

  whenReady(): Promise<void> {
    return this.#whenReady.promise
  }

  setAppUserModelId(id: string): void {
    records.settings.appUserModelId = id
  }

  setBadgeCount(count = 0): boolean {
    records.badge = count
    return true
  }

  getBadgeCount(): number {
    return records.badge
  }

  isHidden(): boolean {
    return this.#hidden
  }

  hide(): void {
    this.#hidden = true
  }

  show(): void {
    this.#hidden = false
  }

  requestSingleInstanceLock(additionalData?: Record<string, unknown>): boolean {
    const launch = { argv: process.argv, cwd: process.cwd(), data: additionalData }
    // A lock that is held is kept, while a failed attempt leaves the field undefined, so the next
    // call tries again. Asking for userData here also creates and fixes that folder, so a name or
    // path must be set earlier to count.
    this.#releaseLock ??= takeInstanceLock(this.getPath('userData'), launch, async ({ argv, cwd, data }) => {
      await this.whenReady()
      // The promise callbacks of whenReady run before this, so the application has had its chance
      // to add listeners and open windows.
      setImmediate(() => this.emit('second-instance', createEvent(), argv, cwd, data))
    })
    return this.hasSingleInstanceLock()
  }

  hasSingleInstanceLock(): boolean {
    return this.#releaseLock !== undefined
  }

  releaseSingleInstanceLock(): void {
    this.#releaseLock?.()
    this.#releaseLock = undefined
  }

  relaunch({
    execPath = process.execPath,
    args = process.argv.slice(1),
  }: Electron.RelaunchOptions = {}): void {
    this.#relaunch = [execPath, ...args]
  }

  quit(): void {
    // The flag stops a listener that calls quit from starting a second round, and keeps
    // windowClosed silent while the windows go. A refusal at any step lowers it again, so that a
    // later quit can succeed.
    if (this.#quitting) return
    this.#quitting = true
    if (emitAllowed(this, 'before-quit') && this.#closeWindows() && emitAllowed(this, 'will-quit')) {
      setImmediate(() => this.exit(0))
    } else this.#quitting = false
  }

  #closeWindows(): boolean {
    // Newest first. Closing one window can destroy others, such as its children, and close would
    // throw on those.
    for (const window of records.windows.toReversed()) if (!window.isDestroyed()) window.close()
    return records.windows.length === 0
  }

  /**
   * Skips the questions that quit asks, so no listener can refuse. The process's exit event still
   * runs the cleanup.
   */
  exit(exitCode = 0): void {
    this.emit('quit', createEvent(), exitCode)
    process.exit(exitCode)
  }

  // The rest is not Electron's: it is how the stand-in drives the application.

  adopt(application: Application): void {
    this.#application = application
    this.name = application.name
    // Covers a direct process.exit too. Work in this event must be synchronous, as the event loop
    // no longer turns.
    process.on('exit', () => this.#leave())
  }

  becomeReady(): void {
    // A quit begun before readiness must not open windows any more.
    if (this.#quitting) return
    // Set before the event, since listeners to ready may create windows, which assertReady would
    // otherwise reject.
    this.#ready = true
    this.emit('ready', createEvent(), {})
    this.#whenReady.resolve()
  }

  assertReady(what: string): void {
    if (!this.#ready) throw new Error(`Cannot use ${what} before app is ready`)
  }

  windowClosed(): void {
    if (this.#quitting || records.windows.length > 0) return
    // emit gives false when nobody listens, and then the app quits by default. A listener takes
    // over that decision.
    if (!this.emit('window-all-closed')) this.quit()
  }

  #leave(): void {
    closeBrowsers()
    // Released before the successor is spawned, so that it can take the lock itself.
    this.releaseSingleInstanceLock()
    if (!this.#relaunch) return
    // The pipe closes when this process is gone, and with it everything that the next one needs free.
    const afterExit = 'read -r _; exec "$@" </dev/null'
    // The word relaunch fills $0, so "$@" holds just the program and its arguments.
    spawn('/bin/sh', ['-c', afterExit, 'relaunch', ...this.#relaunch], { stdio: ['pipe', 1, 2] })
  }
}

complete('app', App.prototype)
export const app = new App()
