/*
 * Wraps the two package-manager operations of recovery, removing a plugin and rebuilding
 * dependencies after a restore, so that both fail in the same way. Each goes through one runner,
 * which formats the cause, masks secrets in it, logs it and throws a controller error with a fixed
 * message for the user. The stage name picks the texts and the formatter, and travels on in the
 * error.
 */
import { maskSecrets } from '../../base/mask-secrets.ts'
import type { DesktopLogger } from '../../contracts/logging.ts'
import type { DesktopTerminalSpec } from '../../contracts/runtime.ts'
import type { RestoreResult } from '../../profiles/checkpoints/store.ts'
import type { RunControls } from '../../profiles/packages/launcher-run.ts'
import {
  formatProfileMaterializationFailure,
  materializeProfile,
} from '../../profiles/packages/materializer.ts'
import {
  formatRecoveryPluginRemoveFailure,
  RecoveryPluginUninstallError,
  removeRecoveryPlugin,
} from '../../profiles/packages/plugin-removal.ts'
import type { DesktopPnpmBootstrap } from '../../profiles/packages/pnpm-contract.ts'
import { DesktopStartupRecoveryControllerError } from '../../recovery/controller-error.ts'

/** How to run the packaged package manager and the framework's command, in whichever profile. */
export interface PackageCommands
  extends Omit<DesktopPnpmBootstrap, 'activeProfileName' | 'activeProfileDir' | 'homeDir'> {
  readonly pnpmBinDir: string
}

/**
 * The keys double as the operationStage of the thrown error, so renaming one changes what the
 * receivers of that error see.
 */
const FAILURES = {
  'plugin-change': {
    logged: 'recovery plugin uninstall failed',
    shown: 'The plugin could not be removed from the current Profile.',
    format: formatRecoveryPluginRemoveFailure,
  },
  'dependency-materialization': {
    logged: 'checkpoint dependency materialization failed',
    shown: 'The checkpoint files were restored, but Profile dependencies could not be rebuilt.',
    format: formatProfileMaterializationFailure,
  },
}

/** The two package-manager runs that the recovery controller may ask for. No raw output leaves them. */
export function recoveryControllerHooks(
  commands: PackageCommands,
  profile: DesktopTerminalSpec & Pick<RunControls, 'signal'>,
  logger: DesktopLogger,
) {
  async function run(
    operationStage: keyof typeof FAILURES,
    operation: () => Promise<unknown>,
  ): Promise<void> {
    try {
      await operation()
    } catch (cause) {
      const { logged, shown, format } = FAILURES[operationStage]
      // Masking comes before both uses, since the same text goes into the log and into the error.
      const diagnosticDetail = maskSecrets(format(cause))
      logger.error(`tovu-plugin-desktop: ${logged}:\n${diagnosticDetail}`)
      // The user's message stays generic and the detail travels beside it. Only an uninstall error
      // can name a plugin to remove first; for other causes the field is undefined.
      throw new DesktopStartupRecoveryControllerError('operation-failed', shown, {
        operationStage,
        diagnosticDetail,
        removeFirst: cause instanceof RecoveryPluginUninstallError ? cause.removeFirst : undefined,
      })
    }
  }

  return {
    // The profile is spread after the commands, so its value wins where both have a field of the
    // same name.
    uninstallPlugin: (packageName: string) =>
      run('plugin-change', () => removeRecoveryPlugin({ ...commands, ...profile, packageName })),
    async afterCheckpointRestore({ dependencyMaterializationRequired }: RestoreResult): Promise<void> {
      // Without this return, a restore that left the dependencies as they were would still start a
      // package-manager run, which can fail.
      if (!dependencyMaterializationRequired) return
      // The manifest decides: the lockfile may be missing, or ahead of it after an install that was cut short.
      await run('dependency-materialization', () =>
        materializeProfile({ ...commands, ...profile, updateLockfile: true }),
      )
    },
  }
}
