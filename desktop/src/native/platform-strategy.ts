/*
 * Gives the program one object for what depends on the operating system. `nativePlatformStrategy`
 * picks the subclass by platform name; the base class supplies defaults that do nothing, and each
 * subclass overrides what its system needs. On macOS the stored profile folder and product name
 * feed the application menu, which is built anew at each refresh.
 */
import { app, type BrowserWindow, Menu, type MenuItemConstructorOptions, type NativeImage } from 'electron'
import { errorLog, type LogError } from '../base/error-log.ts'
import { desktopError } from '../contracts/errors.ts'
import type { DesktopLogger } from '../contracts/logging.ts'
import type { DesktopPlatform, DesktopWindowMaterial } from '../contracts/presentation.ts'
import type { DesktopDownloadPlatform } from '../contracts/updates.ts'
import { applyWindowsRoundedCorners } from './main-window/rounded-corners.ts'
import { helpMenuItem, macApplicationMenuTemplate } from './menus/application-menu.ts'
import { applicationHelpActions, systemMenuLocale } from './menus/help-actions.ts'

type MenuEntries = readonly MenuItemConstructorOptions[]

/** What differs between the systems, beyond window options. Each operation does nothing unless a system needs it. */
export abstract class NativePlatformStrategy {
  abstract readonly platform: DesktopPlatform
  /** The kind of installer that updates fetch; none where there is no download. */
  readonly updateDownloadPlatform: DesktopDownloadPlatform | undefined = undefined
  readonly canPickDirectory: boolean = false
  #profilePath: string | undefined

  /** The folder that the Help menu opens as the user's own. */
  get profilePath(): string | undefined {
    return this.#profilePath
  }

  /**
   * Only stores the path. A macOS menu already built keeps the former one until the next
   * `refreshApplicationMenu`.
   */
  configureProfileDirectory(directory: string | undefined): void {
    this.#profilePath = directory
  }

  configureApplication(_icon: NativeImage, _productName: string, _entries?: MenuEntries): void {}
  refreshApplicationMenu(_entries: MenuEntries): void {}
  configureWindow(_window: BrowserWindow): void {}
  refreshThemeMaterial(_window: BrowserWindow, _material: DesktopWindowMaterial): void {}
}

class WindowsPlatformStrategy extends NativePlatformStrategy {
  readonly platform = 'win32'
  override readonly updateDownloadPlatform = 'win32'
  override readonly canPickDirectory = true

  override configureWindow(window: BrowserWindow): void {
    applyWindowsRoundedCorners(window, this.platform)
  }

  /**
   * Any other material leaves the window as it is.
   */
  override refreshThemeMaterial(window: BrowserWindow, material: DesktopWindowMaterial): void {
    if (material === 'mica') window.setBackgroundMaterial('mica')
  }
}

class MacPlatformStrategy extends NativePlatformStrategy {
  readonly platform = 'darwin'
  override readonly updateDownloadPlatform = 'darwin'
  readonly #logError: LogError
  /**
   * Undefined until `configureApplication` has run, which is how a refresh knows whether it may
   * build the menu.
   */
  #productName: string | undefined

  constructor(logger: DesktopLogger | undefined) {
    super()
    this.#logError = errorLog(logger)
  }

  override configureApplication(icon: NativeImage, productName: string, entries: MenuEntries = []): void {
    app.dock?.setIcon(icon)
    // Must be set before the refresh, which would otherwise return without building a menu.
    this.#productName = productName
    this.refreshApplicationMenu(entries)
  }

  override refreshApplicationMenu(entries: MenuEntries): void {
    // Entries passed before the application is configured are not kept; `configureApplication` has
    // to be given them again.
    if (this.#productName === undefined) return
    const locale = systemMenuLocale()
    const help = helpMenuItem(locale, applicationHelpActions(this.profilePath), this.#logError)
    // Replaces the whole menu, so `entries` must hold all the contributed entries and not just the
    // changed ones.
    Menu.setApplicationMenu(
      Menu.buildFromTemplate(macApplicationMenuTemplate(this.#productName, locale, entries, help)),
    )
  }
}

class LinuxPlatformStrategy extends NativePlatformStrategy {
  readonly platform = 'linux'

  /**
   * Ignores the folder, so `profilePath` stays undefined on Linux whatever the caller passes.
   */
  override configureProfileDirectory(): void {}
}

/**
 * Only the macOS strategy uses the logger. A system outside these three, such as `freebsd`, throws
 * instead of being treated as Linux.
 */
export function nativePlatformStrategy(
  platform: string = process.platform,
  logger?: DesktopLogger,
): NativePlatformStrategy {
  if (platform === 'win32') return new WindowsPlatformStrategy()
  if (platform === 'darwin') return new MacPlatformStrategy(logger)
  if (platform === 'linux') return new LinuxPlatformStrategy()
  throw desktopError(`unsupported desktop platform ${platform}`)
}
