// What the platform packaging commands share.
import { win32 } from 'node:path'
import { DESKTOP_PACKAGE_NAME } from '../../src/base/identity.ts'
import { type ChildRunner, runChildSync, toolEntry } from '../command.ts'
import { PACKAGE_ROOT, WORKSPACE_ROOT } from '../package-root.ts'

/** Everything that a packaging command takes from its process. */
export interface PackagingHost {
  readonly env: NodeJS.ProcessEnv
  readonly platform: string
  /**
   * The architecture of the running Node, not of the machine: an x64 Node under emulation reports
   * x64.
   */
  readonly arch: string
  readonly nodeVersion: string
  readonly workspaceRoot: string
  readonly desktopRoot: string
  readonly packagerEntry: string
  readonly nodeExecutable: string
  readonly run: ChildRunner
  readonly log: (line: string) => void
}

/**
 * Reads the process on each call, but env is the live process.env and not a copy, so later changes
 * to it show through.
 */
export function runningHost(): PackagingHost {
  return {
    env: process.env,
    platform: process.platform,
    arch: process.arch,
    nodeVersion: process.versions.node,
    workspaceRoot: WORKSPACE_ROOT,
    desktopRoot: PACKAGE_ROOT,
    packagerEntry: packagerEntry(),
    nodeExecutable: process.execPath,
    run: runChildSync,
    log: console.log,
  }
}

export function packagerEntry(): string {
  return toolEntry('electron-builder', 'electron-builder')
}

export function assertSupportedNode(version: string): void {
  // A version such as 22.19.0 gives 22 and 19. Text without two leading numbers gives an empty
  // list, so both stay undefined and the version is refused.
  const [, major, minor] = /^(\d+)\.(\d+)\./.exec(version)?.map(Number) ?? []
  // So 22.18.1 and 23.5.0 are refused, 22.19.0 passes, and 24.0.0 passes whatever its minor
  // number.
  if (major === 24 || (major === 22 && minor !== undefined && minor >= 19)) return
  throw new Error(`packaging requires Node 22.19 or a later 22.x, or Node 24.x; found ${version}`)
}

/** The arguments with which npm runs a platform's package gate from the workspace root. */
export function packageGateArguments(platform: 'mac' | 'win'): string[] {
  return ['run', `check:${platform}-package`, '--workspace', DESKTOP_PACKAGE_NAME]
}

/**
 * Only the exact text 1 counts. With any other value, or none, the caller runs the gate again.
 */
export function hasPackageGatePassed(env: NodeJS.ProcessEnv): boolean {
  return env.TOVU_PACKAGE_CHECK_ALREADY_RAN === '1'
}

export function windowsCommandInterpreter(env: NodeJS.ProcessEnv): string {
  // WINDIR is used only when SystemRoot is undefined. If the result is empty or missing, the bare
  // name is left for the system to look up.
  const windows = env.SystemRoot ?? env.WINDIR
  // win32.join writes backslashes on any platform: C:\Windows gives C:\Windows\System32\cmd.exe.
  return windows ? win32.join(windows, 'System32', 'cmd.exe') : 'cmd.exe'
}
