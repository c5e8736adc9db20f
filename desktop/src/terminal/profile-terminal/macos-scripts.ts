// The Terminal application does not pass our environment on, so these scripts carry their values.
import { DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import { SCRIPT_MODE_VARIABLES } from '../../base/script-mode.ts'
import { PNPM_POLICY } from '../../profiles/packages/policy.ts'
import { posixText, quoteSh, SH_SCRIPT_MODE, shNativeBuildSettings, shShim } from '../script-text.ts'
import { type DesktopTerminalValues, welcomeHeading, welcomeHints } from './values.ts'

/**
 * The parts keep the order of a shell command. Assignments must stand before `exec`, since after
 * the command word the shell would take them as arguments.
 */
export function macosShims(values: DesktopTerminalValues) {
  // `exec` replaces the shim's shell, so signals reach the application directly and its exit
  // status is the shim's.
  const start = ['exec', quoteSh(values.appExecutable)]
  return {
    tovu: shShim([
      `TOVU_DESKTOP_DEFAULT_PROFILE=${quoteSh(values.profileName)}`,
      ...SH_SCRIPT_MODE,
      ...start,
      '--expose-internals',
      quoteSh(values.tovuBootstrapPath),
    ]),
    pnpm: shShim([
      ...SH_SCRIPT_MODE,
      ...shNativeBuildSettings(values.shellPlatformVersion),
      ...start,
      quoteSh(values.pnpmBinPath),
      ...PNPM_POLICY,
    ]),
    node: shShim([...SH_SCRIPT_MODE, ...start]),
  }
}

/**
 * Used by the welcome and again by both start-up files, because the user's own files run in
 * between and may set these variables.
 */
function desktopValues(homeDir: string): string[] {
  return [`unset ${SCRIPT_MODE_VARIABLES.join(' ')}`, `export TOVU_HOME=${quoteSh(homeDir)}`]
}

// In both start-up files the user's own comes first: their set-up stays in force, and our values win.

export function zshStartup(homeDir: string, shimDir: string): string {
  // In zsh the array `path` is tied to `PATH`, and `-U` keeps only the first of equal entries. So
  // the shim folder is moved to the front, not added twice: `/a:/shims` becomes `/shims:/a`.
  return posixText([
    // Also without a file of theirs: a tool that creates one must not write into ours, which is replaced.
    'if [[ -n "${TOVU_DESKTOP_USER_ZDOTDIR-}" ]]; then',
    '  ZDOTDIR="$TOVU_DESKTOP_USER_ZDOTDIR"',
    '  [[ -r "$ZDOTDIR/.zshrc" ]] && source "$ZDOTDIR/.zshrc"',
    'fi',
    ...desktopValues(homeDir),
    'typeset -U path',
    `path=(${quoteSh(shimDir)} "\${path[@]}")`,
    'export PATH',
    'unset TOVU_DESKTOP_USER_ZDOTDIR',
  ])
}

export function bashStartup(homeDir: string, shimDir: string): string {
  // Bash has no such array, so the loop cuts the shim folder out, one occurrence each round. With
  // `/s` as that folder, `/a:/s:/b` is wrapped to `:/a:/s:/b:`, shrinks to `:/a:/b:`, and ends as
  // `/s:/a:/b`. An empty `PATH` gives just `/s`, with no stray colon.
  return posixText([
    'if [[ -n "${TOVU_DESKTOP_USER_BASHRC-}" && -r "$TOVU_DESKTOP_USER_BASHRC" ]]; then',
    '  source "$TOVU_DESKTOP_USER_BASHRC"',
    'fi',
    ...desktopValues(homeDir),
    `tovu_shims=${quoteSh(shimDir)}`,
    'tovu_rest=":${PATH:+$PATH:}"',
    'while [[ $tovu_rest == *:"$tovu_shims":* ]]; do',
    '  tovu_rest=${tovu_rest%%:"$tovu_shims":*}:${tovu_rest#*:"$tovu_shims":}',
    'done',
    'export PATH="$tovu_shims${tovu_rest%:}"',
    'unset tovu_shims tovu_rest TOVU_DESKTOP_USER_BASHRC',
  ])
}

export function macosWelcome(
  values: DesktopTerminalValues,
  shimDir: string,
  bashStartupPath: string,
): string {
  // Values are printed through `%s`, so a percent sign in one is only text. Bash is pointed at our
  // file by `--rcfile`; zsh finds ours through `ZDOTDIR`, so the user's folder must be saved
  // before that variable is overwritten. A shell that is neither is replaced by `/bin/zsh`.
  return posixText([
    '#!/bin/sh',
    ...desktopValues(values.homeDir),
    `export PATH=${quoteSh(shimDir)}:"\${PATH-}"`,
    `cd ${quoteSh(values.profileDir)}`,
    "printf '\\033[2J\\033[3J\\033[H'",
    ...[...welcomeHeading(DESKTOP_PRODUCT_NAME_EN, values), ...welcomeHints(DESKTOP_PRODUCT_NAME_EN)].map(
      (line) => `printf '%s\\n' ${quoteSh(line)}`,
    ),
    'case "${SHELL-}" in',
    '  */bash)',
    '    export TOVU_DESKTOP_USER_BASHRC="${HOME-}/.bashrc"',
    `    exec "$SHELL" --noprofile --rcfile ${quoteSh(bashStartupPath)} -i`,
    '    ;;',
    '  */zsh) tovu_zsh=$SHELL ;;',
    '  *) tovu_zsh=/bin/zsh ;;',
    'esac',
    'export TOVU_DESKTOP_USER_ZDOTDIR="${ZDOTDIR:-${HOME-}}"',
    `export ZDOTDIR=${quoteSh(values.stateDir)}`,
    'exec "$tovu_zsh" -i',
  ])
}
