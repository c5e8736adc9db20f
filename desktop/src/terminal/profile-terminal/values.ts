import { DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import type { PnpmCommandValues, TovuCommandValues } from '../commands/shims.ts'

export type DesktopTerminalPlatform = 'darwin' | 'win32'

/** What one terminal is bound to. */
export interface DesktopTerminalValues extends PnpmCommandValues, TovuCommandValues {
  readonly platform: string
  readonly productVersion: string
  readonly profileDir: string
  readonly stateDir: string
}

export interface DesktopTerminalFiles {
  readonly shimDir: string
  readonly tovuShimPath: string
  readonly pnpmShimPath: string
  readonly nodeShimPath: string
  readonly welcomePath: string
  readonly windowsCmdWelcomePath?: string
}

export type WelcomeValues = Pick<
  DesktopTerminalValues,
  'productVersion' | 'profileName' | 'profileDir' | 'homeDir'
>

/** Given the values themselves, or the expressions by which a script reads them. */
export function welcomeHeading({
  productVersion,
  profileName,
  profileDir,
  homeDir,
}: WelcomeValues): string[] {
  return [
    `${DESKTOP_PRODUCT_NAME_EN} ${productVersion} terminal`,
    `Profile: ${profileName}`,
    `Profile directory: ${profileDir}`,
    `Kelmar home: ${homeDir}`,
    `Plugin commands without --profile modify the ${profileName} profile.`,
  ]
}

export const WELCOME_HINTS = [
  'Commands:',
  '  tovu --dump-config',
  '  tovu plugin add <third-party-plugin>',
  '  tovu plugin remove <third-party-plugin>',
  '  tovu plugin update',
  `Restart ${DESKTOP_PRODUCT_NAME_EN} after plugin changes.`,
]
