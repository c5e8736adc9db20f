// These scripts hold no path or name; they read all from the environment. So they are pure ASCII, and mean
// the same in every code page.
import { DESKTOP_EXECUTABLE_NAME, DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import { SCRIPT_MODE_VARIABLES } from '../../base/script-mode.ts'
import { desktopError } from '../../contracts/errors.ts'
import { PNPM_POLICY } from '../../profiles/packages/policy.ts'
import {
  BATCH_SCRIPT_MODE,
  batchNativeBuildSettings,
  batchSet,
  batchShim,
  windowsText,
} from '../script-text.ts'
import { WINDOWS_KEYS as KEYS } from './environment.ts'
import { welcomeHeading, welcomeHints } from './values.ts'
import type { WindowsShell } from './windows-shell.ts'

export function windowsShims() {
  const executable = `"%${KEYS.appExecutable}%"`
  return {
    tovu: batchShim(BATCH_SCRIPT_MODE, [executable, '--expose-internals', `"%${KEYS.tovuBootstrapPath}%"`]),
    pnpm: batchShim(
      [...BATCH_SCRIPT_MODE, ...batchNativeBuildSettings(`%${KEYS.shellPlatformVersion}%`)],
      [executable, `"%${KEYS.pnpmBinPath}%"`, ...PNPM_POLICY],
    ),
    node: batchShim(BATCH_SCRIPT_MODE, [executable]),
  }
}

function headingFromEnvironment(escapedName: string, read: (key: string) => string): string[] {
  return welcomeHeading(escapedName, {
    productVersion: read(KEYS.productVersion),
    profileName: read(KEYS.profileName),
    profileDir: read(KEYS.profileDir),
    homeDir: read('TOVU_HOME'),
  })
}

export function powerShellWelcome(productName = DESKTOP_PRODUCT_NAME_EN): string {
  const shims = `$env:${KEYS.shimDir}`
  const escapedName = productName.replace(/[`$"]/g, '`$&')
  const isShimFolder = `[string]::Equals($_, ${shims}, [StringComparison]::OrdinalIgnoreCase)`
  return windowsText([
    ...SCRIPT_MODE_VARIABLES.map(
      (name) => `Remove-Item -LiteralPath Env:${name} -ErrorAction SilentlyContinue`,
    ),
    // The user's PowerShell profile has run by now, and may have put its own folders first.
    `$env:PATH = (@(${shims}) + @($env:PATH -split ';' | Where-Object { -not ${isShimFolder} })) -join ';'`,
    `Set-Location -LiteralPath $env:${KEYS.profileDir}`,
    ...headingFromEnvironment(escapedName, (key) => `\${env:${key}}`).map((line) => `Write-Host "${line}"`),
    ...welcomeHints(productName).map((line) => `Write-Host '${line.replaceAll("'", "''")}'`),
  ])
}

// Delayed expansion inserts a value after the line is parsed, so that an `&` in it is only text.
const DELAYED_BATCH_OPENING = ['@echo off', 'setlocal EnableDelayedExpansion']

export function commandPromptWelcome(productName = DESKTOP_PRODUCT_NAME_EN): string {
  const leaveScriptMode = SCRIPT_MODE_VARIABLES.map((name) => batchSet(name, ''))
  const lines = [
    ...headingFromEnvironment(escapeEchoText(productName), (key) => `!${key}!`),
    ...welcomeHints(productName).map(escapeEchoText),
  ]
  return windowsText([
    ...DELAYED_BATCH_OPENING,
    ...leaveScriptMode,
    `cd /d "!${KEYS.profileDir}!"`,
    ...lines.map((line) => `echo(${line}`),
    // Once more outside the local scope, for the prompt that stays open.
    ['endlocal', ...leaveScriptMode].join(' & '),
  ])
}

function escapeEchoText(text: string): string {
  if (/[\r\n]/.test(text)) throw desktopError('terminal Windows welcome text must not contain newlines')
  return text.replace(/[\^&|<>()]/g, '^$&').replaceAll('%', '%%')
}

/** Runs hidden. Only `start` gives the shell a visible console of its own, with working input and output. */
export function windowsLaunchBroker(kind: WindowsShell['kind']): string {
  const shellArguments =
    kind === 'powershell'
      ? `-NoLogo -NoExit -ExecutionPolicy Bypass -File "!${KEYS.powerShellWelcome}!"`
      : `/D /K call "!${KEYS.cmdWelcome}!"`
  return windowsText([
    ...DELAYED_BATCH_OPENING,
    `start "${DESKTOP_EXECUTABLE_NAME}" /D "!${KEYS.profileDir}!" "!${KEYS.shellExecutable}!" ${shellArguments}`,
    'exit /b %errorlevel%',
  ])
}
