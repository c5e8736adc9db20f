// Command lines here begin with the executable, as `process.argv` does.

export const DESKTOP_RECOVERY_MODE_ARGUMENT = '--tovu-desktop-recovery'
export const DESKTOP_SAFE_MODE_ARGUMENT = '--tovu-desktop-safe-mode'
export const DESKTOP_INSTALLER_QUIT_FLAG = '--tovu-installer-quit'

type CommandLine = readonly string[]

/** The two mode markers count for one start only, so a relaunch drops them. */
export function desktopDefaultRelaunchArguments(argv: CommandLine = process.argv): string[] {
  return argv
    .slice(1)
    .filter((arg) => arg !== DESKTOP_RECOVERY_MODE_ARGUMENT && arg !== DESKTOP_SAFE_MODE_ARGUMENT)
}

export function desktopRecoveryRelaunchArguments(argv: CommandLine = process.argv): string[] {
  return [...desktopDefaultRelaunchArguments(argv), DESKTOP_RECOVERY_MODE_ARGUMENT]
}

export function desktopSafeModeRelaunchArguments(argv: CommandLine = process.argv): string[] {
  return [...desktopDefaultRelaunchArguments(argv), DESKTOP_SAFE_MODE_ARGUMENT]
}

export function desktopRecoveryModeRequested(argv: CommandLine = process.argv): boolean {
  return argv.includes(DESKTOP_RECOVERY_MODE_ARGUMENT, 1)
}

export function desktopSafeModeRequested(argv: CommandLine = process.argv): boolean {
  return argv.includes(DESKTOP_SAFE_MODE_ARGUMENT, 1)
}

export function isDesktopInstallerQuitRequest(argv: CommandLine, platform: string): boolean {
  return platform === 'win32' && argv.includes(DESKTOP_INSTALLER_QUIT_FLAG)
}

/**
 * Whether a second launch is an internal command that lost its script-mode switch, and so must not bring
 * the window forward. The `tovu-desktop` command passes our own main script, which is a real launch.
 */
export function isDesktopBackgroundScriptRequest(argv: CommandLine, mainScript?: string): boolean {
  return argv.slice(1).some((arg) => arg !== mainScript && (namesScript(arg) || isLoaderFlag(arg)))
}

function namesScript(arg: string): boolean {
  return /\.[cm]?js$/i.test(arg.replace(/[?#].*/s, ''))
}

function isLoaderFlag(arg: string): boolean {
  return /^--(?:require|import)(?:=|$)/.test(arg) || arg === '--expose-internals'
}
