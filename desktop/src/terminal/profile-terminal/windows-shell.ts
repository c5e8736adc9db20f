/*
 * Finds the shell that the terminal will show and the `cmd.exe` that starts it. The two resolving
 * functions ask a `locate` callback for one name at a time and throw when nothing fits. The
 * default resolver is the real search behind that callback: system locations first, then the
 * entries of `PATH`.
 */
import { win32 } from 'node:path'
import { desktopError } from '../../contracts/errors.ts'
import { assertScriptValue } from '../script-text.ts'
import { unquotePathEntry } from '../search-path.ts'
import { findVariable } from './environment.ts'

export type DesktopTerminalExecutableExists = (path: string) => boolean

export type DesktopTerminalExecutableResolver = (
  command: string,
  environment: NodeJS.ProcessEnv,
  exists: DesktopTerminalExecutableExists,
) => string | undefined

export interface WindowsShell {
  /**
   * Selects the broker's arguments and welcome; `pwsh.exe` and `powershell.exe` both count as
   * `powershell`.
   */
  readonly kind: 'powershell' | 'cmd'
  readonly executable: string
}

type Locate = (command: string) => string | undefined

export function resolveWindowsShell(locate: Locate): WindowsShell {
  // In order of preference: the first one found wins.
  for (const command of ['pwsh.exe', 'powershell.exe', 'cmd.exe']) {
    const executable = locateChecked(command, locate)
    if (executable) return { kind: command === 'cmd.exe' ? 'cmd' : 'powershell', executable }
  }
  throw desktopError('terminal requires pwsh.exe, powershell.exe, or cmd.exe on Windows')
}

export function resolveWindowsCommandProcessor(shell: WindowsShell, locate: Locate): string {
  // A `cmd.exe` already chosen as the shell is used again without a second search.
  const executable = shell.kind === 'cmd' ? shell.executable : locateChecked('cmd.exe', locate)
  if (!executable) throw desktopError('terminal requires cmd.exe to create a visible Windows console')
  return executable
}

function locateChecked(command: string, locate: Locate): string | undefined {
  const path = locate(command)
  // The path ends up in a batch script's variable, so it must pass the same check as the other
  // values. Undefined means not found and goes through.
  if (path !== undefined) assertScriptValue(`terminal ${command} executable`, path)
  return path
}

export const defaultWindowsExecutableResolver: DesktopTerminalExecutableResolver = (
  command,
  environment,
  exists,
) => {
  // A missing `PATH` becomes one empty entry, which joins to the bare command name and is dropped
  // below as relative.
  const onPath = (findVariable(environment, 'PATH') ?? '')
    .split(';')
    .map((entry) => win32.join(unquotePathEntry(entry), command))
  // A relative path would be probed in our working folder, and then run from the profile's.
  return [...systemLocations(command, environment), ...onPath].find(
    (path) => path && win32.isAbsolute(path) && exists(path),
  )
}

function systemLocations(command: string, environment: NodeJS.ProcessEnv): (string | undefined)[] {
  const root = findVariable(environment, 'SystemRoot')
  // Without `SystemRoot` this gives no path, and the search skips it.
  const inSystem = (folder: string) => root && win32.join(root, folder, command)
  if (command === 'powershell.exe') return [inSystem('System32\\WindowsPowerShell\\v1.0')]
  // `ComSpec` goes before the system folder. `pwsh.exe` has no fixed place and is found through
  // `PATH` alone.
  return command === 'cmd.exe' ? [findVariable(environment, 'ComSpec'), inSystem('System32')] : []
}
