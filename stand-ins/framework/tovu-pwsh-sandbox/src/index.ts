import { createRequire } from 'node:module'
import { PwshLocalExecutor } from '@tarnel-ai/tovu-pwsh-local'
import type { ShellExecSpec } from '@tarnel-ai/tovu-shell'

const RUNNER = createRequire(import.meta.url).resolve('@tarnel-ai/tovu-sandbox-windows-acl/runner')

/** Starts PowerShell through the ACL runner, with the Host's own executable as the script runtime. */
export class SandboxPwshExecutor extends PwshLocalExecutor {
  protected override argvOf(spec: ShellExecSpec): readonly string[] {
    return [process.execPath, RUNNER, '--', ...super.argvOf(spec)]
  }
}

export default SandboxPwshExecutor
