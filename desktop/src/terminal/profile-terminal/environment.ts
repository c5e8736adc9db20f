import { removeVariables, SCRIPT_MODE_VARIABLES } from '../../base/script-mode.ts'
import { prependToPath } from '../search-path.ts'
import type { DesktopTerminalFiles, DesktopTerminalValues } from './values.ts'

/** How each value reaches the Windows scripts. */
export const WINDOWS_KEYS = {
  profileName: 'TOVU_DESKTOP_DEFAULT_PROFILE',
  appExecutable: 'TOVU_DESKTOP_APP_EXECUTABLE',
  tovuBootstrapPath: 'TOVU_DESKTOP_TOVU_BOOTSTRAP',
  shellPlatformVersion: 'TOVU_DESKTOP_SHELL_PLATFORM_VERSION',
  pnpmBinPath: 'TOVU_DESKTOP_PNPM_ENTRY',
  profileDir: 'TOVU_DESKTOP_PROFILE_DIRECTORY',
  productVersion: 'TOVU_DESKTOP_PRODUCT_VERSION',
  shimDir: 'TOVU_DESKTOP_SHIM_DIRECTORY',
  powerShellWelcome: 'TOVU_DESKTOP_POWERSHELL_WELCOME',
  cmdWelcome: 'TOVU_DESKTOP_CMD_WELCOME',
  shellExecutable: 'TOVU_DESKTOP_SHELL_EXECUTABLE',
} as const

// Every program in the terminal would see the login token, and go on seeing it after a sign-out.
const NEVER_INHERITED = [...SCRIPT_MODE_VARIABLES, 'PATH', 'TOVU_HOME', 'TOVU_DESKTOP_LOGIN_TOKEN']

/** The first value under that name, in any letter case. */
export function findVariable(environment: NodeJS.ProcessEnv, name: string): string | undefined {
  return Object.entries(environment).find(
    ([spelling, value]) => value !== undefined && spelling.toUpperCase() === name.toUpperCase(),
  )?.[1]
}

/** Complete but for the Windows shell's executable, which is looked up in this very environment. */
export function terminalEnvironment(
  inherited: NodeJS.ProcessEnv,
  values: DesktopTerminalValues,
  files: DesktopTerminalFiles,
): NodeJS.ProcessEnv {
  const environment = { ...inherited }
  removeVariables(environment, NEVER_INHERITED)
  environment.PATH = prependToPath(files.shimDir, findVariable(inherited, 'PATH'), values.platform)
  environment.TOVU_HOME = values.homeDir
  if (values.platform !== 'win32') return environment

  removeVariables(environment, Object.values(WINDOWS_KEYS))
  return {
    ...environment,
    [WINDOWS_KEYS.profileName]: values.profileName,
    [WINDOWS_KEYS.appExecutable]: values.appExecutable,
    [WINDOWS_KEYS.tovuBootstrapPath]: values.tovuBootstrapPath,
    [WINDOWS_KEYS.shellPlatformVersion]: values.shellPlatformVersion,
    [WINDOWS_KEYS.pnpmBinPath]: values.pnpmBinPath,
    [WINDOWS_KEYS.profileDir]: values.profileDir,
    [WINDOWS_KEYS.productVersion]: values.productVersion,
    [WINDOWS_KEYS.shimDir]: files.shimDir,
    [WINDOWS_KEYS.powerShellWelcome]: files.welcomePath,
    [WINDOWS_KEYS.cmdWelcome]: files.windowsCmdWelcomePath,
  }
}
