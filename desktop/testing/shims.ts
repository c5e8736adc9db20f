import { mkdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DesktopTerminalValues } from '../src/terminal/profile-terminal/values.ts'
import { temporaryFolder } from './files.ts'

/** Holds all that sh and the command processor give a meaning to, and is still a valid profile name. */
export const AWKWARD_NAME = "工作 it's $HOME %OS% a&b !OS! `id` ^(x)"

/** Unlike the real one, Wine's `cmd` expands a variable's value a second time. */
export const WINE_AWKWARD_NAME = AWKWARD_NAME.replaceAll('%', '')

/** A script to put behind a generated command. It prints a `StartReport` and exits with 23. */
export const REPORT_SCRIPT = readFileSync(join(import.meta.dirname, 'fixtures/report.cjs'), 'utf8')

export interface StartReport {
  readonly args: string[]
  readonly execArgv: string[]
  readonly execPath: string
  readonly env: Record<string, string>
}

export function parseReport(output: string): StartReport {
  return JSON.parse(output)
}

export function scriptModeVariables(environment: object): string[] {
  return Object.keys(environment)
    .filter((name) => /_RUN_AS_/i.test(name))
    .sort()
}

/** An installation with a profile in a folder of that name. The test puts an executable in its place. */
export function terminalValues(
  platform: string,
  folderName = AWKWARD_NAME,
  profileName = AWKWARD_NAME,
): DesktopTerminalValues {
  const folder = join(temporaryFolder({ [`${folderName}/report.cjs`]: REPORT_SCRIPT }), folderName)
  const profileDir = join(folder, 'profiles', profileName)
  mkdirSync(profileDir, { recursive: true })
  return {
    platform,
    appExecutable: join(folder, 'app.exe'),
    tovuBootstrapPath: join(folder, 'report.cjs'),
    pnpmBinPath: join(folder, 'report.cjs'),
    shellPlatformVersion: '43.4.0',
    productVersion: '2.1.0',
    profileName,
    profileDir,
    homeDir: folder,
    stateDir: join(folder, 'state'),
  }
}

export function welcomeText({ profileName, profileDir, homeDir }: DesktopTerminalValues): string {
  return `Calvex Agent 2.1.0 terminal
Profile: ${profileName}
Profile directory: ${profileDir}
Kelmar home: ${homeDir}
Plugin commands without --profile modify the ${profileName} profile.
Commands:
  tovu --dump-config
  tovu plugin add <third-party-plugin>
  tovu plugin remove <third-party-plugin>
  tovu plugin update
Restart Calvex Agent after plugin changes.
`
}
