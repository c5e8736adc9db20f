// The packager's last hook: proves that each final executable carries its fuses, and then runs it.
import { FuseState, FuseV1Options, getCurrentFuseWire } from '@electron/fuses'
import { desktopError } from '../../../src/contracts/errors.ts'
import { type PackagedScriptSmoke, smokePackagedScriptRuntime } from '../smokes/command-smoke.ts'
import { type PackagedHostSmoke, smokePackagedHostChild } from '../smokes/host-smoke.ts'
import { type ArtifactBuildResult, resolveFinalPackagedRuntimeContexts } from './final-contexts.ts'
import { resolvePackagedExecutablePath } from './layout.ts'
import { refuseAny } from './refuse-any.ts'

/**
 * Partial, because an executable's wire may be shorter than the list of known fuses.
 */
export type ExecutableFuseReader = (executable: string) => Promise<Partial<Record<FuseV1Options, FuseState>>>

/**
 * The keys are the names that appear in error messages.
 */
export const REQUIRED_EXECUTABLE_FUSES = {
  // The Host, the private commands and the smokes all run the executable in script mode.
  RunAsScript: FuseV1Options.RunAsNode,
  ArchiveIntegrityValidation: FuseV1Options.EnableEmbeddedAsarIntegrityValidation,
  OnlyLoadAppFromArchive: FuseV1Options.OnlyLoadAppFromAsar,
}

export async function verifyExecutableFuses(
  executable: string,
  readFuses: ExecutableFuseReader = getCurrentFuseWire,
): Promise<void> {
  // The reader's own error becomes the cause, and the new message adds which executable it was.
  const wire = await readFuses(executable).catch((cause: unknown) => {
    throw desktopError(`failed to inspect fuses at ${executable}`, { cause })
  })
  const invalid = Object.entries(REQUIRED_EXECUTABLE_FUSES).flatMap(([name, fuse]) => {
    const state = wire[fuse]
    // Only an explicit ENABLE passes; a removed or absent fuse is refused like a disabled one.
    if (state === FuseState.ENABLE) return []
    // The enum gives a state its name, and a value it does not know is printed as it is.
    return `${name}=${state === undefined ? 'MISSING' : (FuseState[state] ?? state)}`
  })
  // The faults are collected first, so one error names them together.
  refuseAny(invalid, `final executable at ${executable} has invalid required fuses`)
}

/** The result is the list of artifacts that the hook adds. */
export async function afterAllArtifactBuild(
  result: ArtifactBuildResult,
  readFuses?: ExecutableFuseReader,
  exists?: (path: string) => boolean,
  commandSmoke: PackagedScriptSmoke = smokePackagedScriptRuntime,
  hostSmoke: PackagedHostSmoke = smokePackagedHostChild,
): Promise<string[]> {
  // The whole list is resolved before the loop starts, so a missing application ends the run
  // before another is launched.
  for (const context of resolveFinalPackagedRuntimeContexts(result, exists)) {
    // Fuses come first because the smokes need script mode, which works only with RunAsScript on.
    // Awaiting each step keeps a later application from starting after an earlier one has failed.
    await verifyExecutableFuses(resolvePackagedExecutablePath(context), readFuses)
    commandSmoke(context)
    await hostSmoke(context)
  }
  return []
}

export default afterAllArtifactBuild
