// The native files of each platform, by their paths in the application.
import { INSTALLED_PACKAGES_FOLDER } from '../../../src/base/application-archive.ts'
import { dependencyClosure } from '../closure/installed-packages.ts'
import { ELECTRON_ABI } from '../distribution.ts'

/** As `lipo` spells them. Package folders say `x64` for the second. */
export type MacUniversalArch = 'arm64' | 'x86_64'

export interface MacUniversalNativeEntry {
  readonly arch: MacUniversalArch
  readonly path: string
}

export const FILE_LOCK_ADDON = 'fs-ext'
export const TERMINAL_ADDON = 'node-pty'
export const BUILT_IN_LOADER_ADDON = '@tarnel-ai/node-addon-builtin-loader'

export function installedPath(path: string): string {
  return `${INSTALLED_PACKAGES_FOLDER}/${path}`
}

/** The name of the installed package that holds the path; none for a file of our own. */
export function owningPackage(path: string): string | undefined {
  const [folder, ...rest] = path.split('/')
  const length = rest[0]?.startsWith('@') ? 2 : 1
  return folder === INSTALLED_PACKAGES_FOLDER && rest.length >= length
    ? rest.slice(0, length).join('/')
    : undefined
}

/** Which native packages a build has depends on the framework, so a file is required once its package is named. */
export function isInClosure(path: string, closure: ReadonlySet<string>): boolean {
  return closure.has(owningPackage(path) ?? '')
}

/** Where the patched file-lock addon looks for a build, below its own folder. */
export function fileLockPrebuild(platform: string, cpu: string, abi: string): string {
  return `prebuilds/${platform}-${cpu}/electron.abi${abi}.node`
}

export function fileLockEntry(platform: string, cpu: string, abi = ELECTRON_ABI): string {
  return installedPath(`${FILE_LOCK_ADDON}/${fileLockPrebuild(platform, cpu, abi)}`)
}

function systemAddon(arch: MacUniversalArch, cpu: string): MacUniversalNativeEntry {
  return { arch, path: installedPath(`@tarnel-ai/node-addon-system-darwin-${cpu}/bin/system.node`) }
}

function libraryFiles(arch: MacUniversalArch, cpu: string): MacUniversalNativeEntry[] {
  return [
    installedPath(`@img/sharp-darwin-${cpu}/lib/sharp-darwin-${cpu}-0.35.5.node`),
    installedPath(`@img/sharp-libvips-darwin-${cpu}/lib/libvips-cpp.8.18.7.dylib`),
    installedPath(`@koromix/koffi-darwin-${cpu}/darwin_${cpu}/koffi.node`),
    installedPath(`@vscode/ripgrep-darwin-${cpu}/bin/rg`),
    fileLockEntry('darwin', cpu),
    installedPath(`${BUILT_IN_LOADER_ADDON}-darwin-${cpu}/prebuilds/darwin-${cpu}-napi-v9.node`),
    installedPath(`${TERMINAL_ADDON}/prebuilds/darwin-${cpu}/pty.node`),
    installedPath(`${TERMINAL_ADDON}/prebuilds/darwin-${cpu}/spawn-helper`),
  ].map((path) => ({ arch, path }))
}

/** The single-slice files that must lie side by side in a universal application. */
export const MACOS_UNIVERSAL_NATIVE_ENTRIES: readonly MacUniversalNativeEntry[] = [
  systemAddon('arm64', 'arm64'),
  systemAddon('x86_64', 'x64'),
  ...libraryFiles('arm64', 'arm64'),
  ...libraryFiles('x86_64', 'x64'),
]

/** The part of the inventory that this installation must carry. */
export function macUniversalNativeEntries(closure = dependencyClosure()): MacUniversalNativeEntry[] {
  return MACOS_UNIVERSAL_NATIVE_ENTRIES.filter(({ path }) => isInClosure(path, closure))
}

export function isSpawnHelper({ path }: MacUniversalNativeEntry): boolean {
  return path.endsWith('/spawn-helper')
}

/** What a build for the machine's own CPU leaves behind. It would shadow the prebuilt pairs. */
export const FORBIDDEN_MACOS_UNIVERSAL_ENTRIES: readonly string[] = [
  `${FILE_LOCK_ADDON}/build/Release/fs_ext.node`,
  `${TERMINAL_ADDON}/build/Release/pty.node`,
  `${TERMINAL_ADDON}/build/Release/spawn-helper`,
].map(installedPath)

export const REQUIRED_WINDOWS_X64_TERMINAL_ENTRIES: readonly string[] = [
  '@vscode/ripgrep-win32-x64/bin/rg.exe',
  `${TERMINAL_ADDON}/prebuilds/win32-x64/conpty.node`,
  `${TERMINAL_ADDON}/prebuilds/win32-x64/conpty_console_list.node`,
  `${TERMINAL_ADDON}/prebuilds/win32-x64/conpty/OpenConsole.exe`,
  `${TERMINAL_ADDON}/prebuilds/win32-x64/conpty/conpty.dll`,
].map(installedPath)
