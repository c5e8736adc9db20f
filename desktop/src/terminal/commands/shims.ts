// The text of the private commands. Each finds its siblings from its own location, because a generation's
// folder is named after this very text.
import { SCRIPT_MODE_VARIABLES } from '../../base/script-mode.ts'
import { PNPM_POLICY } from '../../profiles/packages/policy.ts'
import {
  BATCH_SCRIPT_MODE,
  batchNativeBuildSettings,
  batchSet,
  batchShim,
  escapeBatchSetValue,
  posixText,
  quoteBatchWord,
  quoteSh,
  SH_SCRIPT_MODE,
  shNativeBuildSettings,
  shShim,
} from '../script-text.ts'

export const CLEANER_FILE = 'clear-env.cjs'

export interface PnpmCommandValues {
  readonly appExecutable: string
  /** May lie inside the application's archive, which the executable can read in script mode. */
  readonly pnpmBinPath: string
  /** What native add-ons are built for. */
  readonly shellPlatformVersion: string
}

export interface TovuCommandValues {
  readonly appExecutable: string
  readonly tovuBootstrapPath: string
  readonly profileName: string
  readonly homeDir: string
}

export interface PnpmScripts {
  readonly pnpm: string
  /** For the lifecycle scripts of installed packages. Only pnpm's own descendants see it. */
  readonly node: string
  /** Loaded before the entry script of both. */
  readonly cleaner: string
}

export function posixPnpmScripts(values: PnpmCommandValues): PnpmScripts {
  const findPrivateFolder = (fromScript: string) =>
    `tovu_runtime_private=$(CDPATH= cd -- "\${0%/*}/${fromScript}" && pwd) || exit`
  const start = [
    'exec',
    quoteSh(values.appExecutable),
    '--require',
    `"$tovu_runtime_private/${CLEANER_FILE}"`,
  ]
  return {
    pnpm: shShim(
      [
        'PATH="$tovu_runtime_private/node-bin:${PATH-}"',
        'NODE="$tovu_runtime_private/node-bin/node"',
        ...SH_SCRIPT_MODE,
        ...shNativeBuildSettings(values.shellPlatformVersion),
        ...start,
        quoteSh(values.pnpmBinPath),
        ...PNPM_POLICY,
      ],
      [findPrivateFolder('../private')],
    ),
    node: shShim([...SH_SCRIPT_MODE, ...start], [findPrivateFolder('..')]),
    cleaner: posixText([
      '// A script that starts its own runtime gets the private runner. No other program sees script mode.',
      "process.execPath = require('node:path').join(__dirname, 'node-bin', 'node')",
      'for (const name of Object.keys(process.env)) {',
      `  if (${JSON.stringify(SCRIPT_MODE_VARIABLES)}.includes(name.toUpperCase())) delete process.env[name]`,
      '}',
    ]),
  }
}

export function windowsPnpmScripts(values: PnpmCommandValues): PnpmScripts {
  const start = [
    quoteBatchWord(values.appExecutable),
    '--require',
    `"%TOVU_RUNTIME_PRIVATE%\\${CLEANER_FILE}"`,
  ]
  return {
    pnpm: batchShim(
      [
        batchSet('TOVU_RUNTIME_ROOT', '%~dp0..'),
        batchSet('TOVU_RUNTIME_PRIVATE', '%TOVU_RUNTIME_ROOT%\\private'),
        batchSet('TOVU_RUNTIME_NODE_BIN', '%TOVU_RUNTIME_PRIVATE%\\node-bin'),
        batchSet('PATH', '%TOVU_RUNTIME_NODE_BIN%;%PATH%'),
        batchSet('NODE', '%TOVU_RUNTIME_NODE_BIN%\\node.cmd'),
        ...BATCH_SCRIPT_MODE,
        ...batchNativeBuildSettings(escapeBatchSetValue(values.shellPlatformVersion)),
      ],
      [...start, quoteBatchWord(values.pnpmBinPath), ...PNPM_POLICY],
    ),
    node: batchShim([batchSet('TOVU_RUNTIME_PRIVATE', '%~dp0..'), ...BATCH_SCRIPT_MODE], start),
    cleaner: posixText([
      '// A batch file cannot be started as an executable, so descendants keep ours and stay in script mode.',
    ]),
  }
}

/** Needs no cleaner: the bootstrap leaves script mode itself. */
export function windowsTovuScript(values: TovuCommandValues): string {
  return batchShim(
    [
      ...BATCH_SCRIPT_MODE,
      batchSet('TOVU_DESKTOP_DEFAULT_PROFILE', escapeBatchSetValue(values.profileName)),
      batchSet('TOVU_HOME', escapeBatchSetValue(values.homeDir)),
    ],
    [quoteBatchWord(values.appExecutable), '--expose-internals', quoteBatchWord(values.tovuBootstrapPath)],
  )
}
