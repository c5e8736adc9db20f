// How a smoke runs a script of the package with the package's own executable.
import { join } from 'node:path'
import { withScriptMode } from '../../../src/base/script-mode.ts'
import { withoutSigningCredentials } from '../environment.ts'
import { ARCH, archName, type PackagedRuntimeContext, resolvePackagedArchivePath } from '../gates/layout.ts'

export const SMOKE_TIMEOUT_MS = 60_000

/** Whether the build host can execute the package. One that it cannot is skipped. */
export function packagedRuntimeRunnable(
  { targetPlatform, arch }: PackagedRuntimeContext,
  host: { readonly platform: string; readonly arch: string } = process,
): boolean {
  if (targetPlatform !== host.platform) return false
  return arch === undefined || arch === ARCH.universal || archName(arch) === host.arch
}

/** The shape in which the launcher starts the Host. */
export function scriptArguments(context: PackagedRuntimeContext, entry: string): string[] {
  return ['--expose-internals', join(resolvePackagedArchivePath(context), entry)]
}

/** The smokes run inside the packager, which in a release holds the credentials. */
export function smokeEnvironment(): NodeJS.ProcessEnv {
  return { ...withScriptMode(withoutSigningCredentials(process.env)), TOVU_TELEMETRY_DISABLED: '1' }
}

export function quoted(output: string): string {
  return JSON.stringify(output.trim())
}
