// Started from the Finder or a desktop menu, the application inherits a bare `PATH` and none of the user's
// toolchain. This asks the login shell for them.
import { userInfo } from 'node:os'
import { SENSITIVE_ENV_PATTERN, scrubbedParentEnv, TOVU_ENV_PREFIX } from '@tarnel-ai/tovu-subprocess'
import { attempt } from '../contracts/attempt.ts'
import { CAPTURE_TIMEOUT_MS, captureLoginShellEnvironment, isSupportedShell } from './login-shell.ts'

/** An allow-list, so that proxies, agent sockets and loader hooks of the start-up files stay out. */
export const DESKTOP_SHELL_ENVIRONMENT_KEYS: ReadonlySet<string> = new Set([
  'ANDROID_HOME',
  'ANDROID_SDK_ROOT',
  'ASDF_DATA_DIR',
  'ASDF_DIR',
  'BUN_INSTALL',
  'CARGO_HOME',
  'CONDA_DEFAULT_ENV',
  'CONDA_PREFIX',
  'DENO_INSTALL',
  'DOTNET_ROOT',
  'FLUTTER_ROOT',
  'GEM_HOME',
  'GEM_PATH',
  'GOBIN',
  'GOMODCACHE',
  'GOPATH',
  'GOROOT',
  'HOMEBREW_CELLAR',
  'HOMEBREW_PREFIX',
  'HOMEBREW_REPOSITORY',
  'JAVA_HOME',
  'LANG',
  'LANGUAGE',
  'MISE_CACHE_DIR',
  'MISE_CONFIG_DIR',
  'MISE_DATA_DIR',
  'MISE_STATE_DIR',
  'NVM_BIN',
  'NVM_DIR',
  'NVM_INC',
  'PNPM_HOME',
  'PYENV_ROOT',
  'RBENV_ROOT',
  'RUSTUP_HOME',
  'SDKMAN_DIR',
  'SDKROOT',
  'TZ',
  'VIRTUAL_ENV',
  'VOLTA_HOME',
])

export type DesktopShellEnvironmentFallbackReason =
  | 'not-packaged'
  | 'windows'
  | 'unsupported-platform'
  | 'missing-shell'
  | 'unsupported-shell'
  | 'capture-failed'
  | 'missing-path'

export interface DesktopShellEnvironmentResolution {
  /** To be laid over the process environment. */
  readonly updates: Readonly<Record<string, string>>
  readonly source: 'process' | 'login-shell'
  /** Never a failure's own text, which could quote the user's start-up files. */
  readonly fallbackReason?: DesktopShellEnvironmentFallbackReason
}

export interface ResolveDesktopShellEnvironmentOptions {
  readonly environment: NodeJS.ProcessEnv
  readonly home: string
  readonly isPackaged: boolean
  readonly platform: string
  readonly shell?: string
  readonly timeoutMs?: number
  readonly capture?: typeof captureLoginShellEnvironment
  readonly scrubParent?: () => Record<string, string>
}

/** Never fails: whatever goes wrong, the inherited environment stays in force. */
export async function resolveDesktopShellEnvironment(
  options: ResolveDesktopShellEnvironmentOptions,
): Promise<DesktopShellEnvironmentResolution> {
  const { environment, home, platform, timeoutMs = CAPTURE_TIMEOUT_MS } = options
  const { capture = captureLoginShellEnvironment, scrubParent = scrubbedParentEnv } = options
  if (!options.isPackaged) return fallback('not-packaged')
  if (platform === 'win32') return fallback('windows')
  if (platform !== 'darwin' && platform !== 'linux') return fallback('unsupported-platform')

  const shell = options.shell ?? (attempt(() => userInfo().shell) || environment.SHELL)
  if (!shell) return fallback('missing-shell')
  if (!isSupportedShell(shell)) return fallback('unsupported-shell')

  try {
    const captured = await capture(shell, home, { ...scrubParent(), HOME: home, SHELL: shell }, timeoutMs)
    const updates = selectDesktopShellEnvironment(captured, environment)
    return updates.PATH ? { updates, source: 'login-shell' } : fallback('missing-path')
  } catch {
    return fallback('capture-failed')
  }
}

function fallback(fallbackReason: DesktopShellEnvironmentFallbackReason): DesktopShellEnvironmentResolution {
  return { updates: {}, source: 'process', fallbackReason }
}

/** The shell's `PATH` wins. Of the other names it only fills in what the launch did not set. */
export function selectDesktopShellEnvironment(
  captured: NodeJS.ProcessEnv,
  inherited: NodeJS.ProcessEnv,
): Record<string, string> {
  const updates: Record<string, string> = {}
  for (const [name, value] of Object.entries(captured)) {
    if (value === undefined || isPrivate(name)) continue
    if (name === 'PATH' ? value !== '' : isToolSetting(name) && inherited[name] === undefined) {
      updates[name] = value
    }
  }
  return updates
}

function isPrivate(name: string): boolean {
  return SENSITIVE_ENV_PATTERN.test(name) || name.toUpperCase().startsWith(TOVU_ENV_PREFIX)
}

function isToolSetting(name: string): boolean {
  return name.startsWith('LC_') || DESKTOP_SHELL_ENVIRONMENT_KEYS.has(name)
}
