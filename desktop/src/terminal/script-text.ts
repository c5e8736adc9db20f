// How a value is written into a generated sh or batch script, so that it stays a value.
import { SCRIPT_MODE_VARIABLES } from '../base/script-mode.ts'
import { desktopError } from '../contracts/errors.ts'
import { NATIVE_BUILD_HEADERS_URL, NATIVE_BUILD_RUNTIME } from '../profiles/packages/policy.ts'

export function assertScriptValue(label: string, value: string): void {
  if (value === '') throw desktopError(`${label} must not be empty`)
  if (/[\0\r\n]/.test(value)) throw desktopError(`${label} must not contain NUL or newlines`)
}

/** Checks the values in order. A failure names the subject and the value's label. */
export function assertScriptValues(subject: string, valuesByLabel: Record<string, string>): void {
  for (const [label, value] of Object.entries(valuesByLabel)) assertScriptValue(`${subject} ${label}`, value)
}

// sh

export function quoteSh(value: string): string {
  return `'${value.replaceAll("'", `'"'"'`)}'`
}

export function posixText(lines: readonly string[]): string {
  return `${lines.join('\n')}\n`
}

/** A script that ends by becoming the command, to which it hands its own arguments. */
export function shShim(command: readonly string[], preparation: readonly string[] = []): string {
  return posixText(['#!/bin/sh', ...preparation, [...command, '"$@"'].join(' ')])
}

export const SH_SCRIPT_MODE = SCRIPT_MODE_VARIABLES.map((name) => `${name}=1`)

export function shNativeBuildSettings(platformVersion: string): string[] {
  return [
    `npm_config_runtime=${NATIVE_BUILD_RUNTIME}`,
    `npm_config_target=${quoteSh(platformVersion)}`,
    `npm_config_disturl=${quoteSh(NATIVE_BUILD_HEADERS_URL)}`,
  ]
}

// Batch

export function quoteBatchWord(value: string): string {
  return `"${escapeBatch(value, 'arguments')}"`
}

export function escapeBatchSetValue(value: string): string {
  return escapeBatch(value, 'environment values')
}

/** Between quotes and without delayed expansion, only `%` has a meaning. A quote itself has no escape. */
function escapeBatch(value: string, role: string): string {
  if (/["\r\n]/.test(value)) {
    throw desktopError(`pnpm runtime Windows ${role} must not contain quotes or newlines`)
  }
  return value.replaceAll('%', '%%')
}

export function windowsText(lines: readonly string[]): string {
  return `${lines.join('\r\n')}\r\n`
}

/** The expression is batch text: a literal value must have been escaped. */
export function batchSet(name: string, expression: string): string {
  return `set "${name}=${expression}"`
}

export const BATCH_SCRIPT_MODE = SCRIPT_MODE_VARIABLES.map((name) => batchSet(name, '1'))

export function batchNativeBuildSettings(platformVersionExpression: string): string[] {
  return [
    batchSet('npm_config_runtime', NATIVE_BUILD_RUNTIME),
    batchSet('npm_config_target', platformVersionExpression),
    batchSet('npm_config_disturl', NATIVE_BUILD_HEADERS_URL),
  ]
}

const isAscii = (text: string) => /^\p{ASCII}*$/u.test(text)

/**
 * A batch file that runs the command with its own arguments and ends with its exit code. Words beyond ASCII
 * are put into variables first, so that the console has its code page back before the command starts.
 */
export function batchShim(settings: readonly string[], command: readonly string[]): string {
  const variable = (index: number) => `TOVU_RUNTIME_WORD_${index}`
  const assignments = command.flatMap((word, index) =>
    isAscii(word) ? [] : `set ${variable(index)}=${word}`,
  )
  const words = command.map((word, index) => (isAscii(word) ? word : `%${variable(index)}%`))
  return windowsText([
    '@echo off',
    'setlocal DisableDelayedExpansion',
    ...readAsUtf8([...settings, ...assignments]),
    [...words, '%*'].join(' '),
    'exit /b %errorlevel%',
  ])
}

/** The command processor decodes each line of a file in the code page that the console has just then. */
function readAsUtf8(lines: readonly string[]): readonly string[] {
  if (lines.every(isAscii)) return lines
  // By its full path, as the working folder is searched first. Without `<nul` it swallows piped input.
  const chcp = '%SystemRoot%\\System32\\chcp.com'
  return [
    `for /f "tokens=2 delims=:." %%p in ('${chcp} ^<nul') do set "TOVU_RUNTIME_CODE_PAGE=%%p"`,
    `${chcp} 65001 <nul >nul 2>&1`,
    ...lines,
    `${chcp} %TOVU_RUNTIME_CODE_PAGE% <nul >nul 2>&1`,
  ]
}
