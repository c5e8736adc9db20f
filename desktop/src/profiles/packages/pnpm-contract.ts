import type { Readable } from 'node:stream'
import type {} from '@tarnel-ai/korvel'
import type { PackageManagerRuntime, PnpmEntry } from './invocation.ts'

/** The launcher's facts for one generation. Plain data, as it crosses the Host's control channel. */
export interface DesktopPnpmBootstrap extends PackageManagerRuntime, PnpmEntry {
  readonly activeProfileName: string
  readonly activeProfileDir: string
  readonly appExecutable: string
  readonly tovuBootstrapPath: string
}

export interface DesktopPnpmOutcome {
  readonly exitCode: number | null
  readonly signal: NodeJS.Signals | null
}

export interface DesktopPnpmHandle {
  /** The caller must read both streams, or the process stalls on a full pipe. */
  readonly stdout: Readable
  readonly stderr: Readable
  /** Settles once the whole process tree has exited. A failing command is an outcome, not a rejection. */
  readonly done: Promise<DesktopPnpmOutcome>
  cancel(): void
}

/**
 * Runs the packaged package manager for the active profile, one operation at a time. The deadline, the
 * progress display and the judgement of the outcome are the caller's; nothing is rolled back or retried.
 */
export interface DesktopPnpm {
  run(argv: readonly string[], signal?: AbortSignal): DesktopPnpmHandle
  /** Runs the framework's `plugin` command, which also keeps the profile's bundle list in step. */
  runPlugin(argv: readonly string[], invokingDir: string, signal?: AbortSignal): DesktopPnpmHandle
}

declare module '@tarnel-ai/korvel' {
  interface Services {
    desktopPnpm: DesktopPnpm
    desktopPnpmBootstrap: DesktopPnpmBootstrap
  }
}
