/*
 * Holds the types that pass between the terminal's modules, and the welcome lines shared by both
 * platforms. The lines are returned unescaped, so each script writer must quote them for its own
 * shell.
 */
import type { PnpmCommandValues, TovuCommandValues } from '../commands/shims.ts'

export type DesktopTerminalPlatform = 'darwin' | 'win32'

/** What one terminal is bound to. */
export interface DesktopTerminalValues extends PnpmCommandValues, TovuCommandValues {
  /**
   * A plain string, because it is checked only at run time: `prepareDesktopTerminalFiles` refuses
   * a platform it does not know.
   */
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
  /**
   * Set on Windows only. Both welcomes are written there, before it is known which shell will be
   * found.
   */
  readonly windowsCmdWelcomePath?: string
}

export type WelcomeValues = Pick<
  DesktopTerminalValues,
  'productVersion' | 'profileName' | 'profileDir' | 'homeDir'
>

/** Given the values themselves, or the expressions by which a script reads them. */
export function welcomeHeading(
  productName: string,
  { productVersion, profileName, profileDir, homeDir }: WelcomeValues,
): string[] {
  return [
    `${productName} ${productVersion} terminal`,
    `Profile: ${profileName}`,
    `Profile directory: ${profileDir}`,
    `Kelmar home: ${homeDir}`,
    `Plugin commands without --profile modify the ${profileName} profile.`,
  ]
}

/**
 * The angle brackets are redirections to the command prompt, whose welcome has to write
 * `^<third-party-plugin^>`.
 */
export const welcomeHints = (productName: string) => [
  'Commands:',
  '  tovu --dump-config',
  '  tovu plugin add <third-party-plugin>',
  '  tovu plugin remove <third-party-plugin>',
  '  tovu plugin update',
  `Restart ${productName} after plugin changes.`,
]
