/*
 * Flattens layers of environment values into one map and answers lookups from it by source. The
 * map key joins source and name, so the same name can be held once for each source, and `get` is
 * `getFrom` over the full list of sources.
 */
import type {} from '@tarnel-ai/korvel'

declare module '@tarnel-ai/korvel' {
  interface Services {
    launchEnvironment: LaunchEnvironmentSnapshot
  }
}

export const LAUNCH_ENVIRONMENT_KEY = 'launchEnvironment'

/** In order of precedence. */
export const LAUNCH_ENVIRONMENT_SOURCES = ['process', 'project-env', 'user-env'] as const
export type LaunchEnvironmentSource = (typeof LAUNCH_ENVIRONMENT_SOURCES)[number]

export interface LaunchEnvironmentLayer {
  readonly source: LaunchEnvironmentSource
  readonly values: Readonly<Record<string, string | undefined>>
  /** The file that the values were read from. */
  readonly path?: string
}

export interface LaunchEnvironmentEntry {
  readonly value: string
  readonly source: LaunchEnvironmentSource
  readonly path?: string
}

export interface LaunchEnvironmentSnapshot {
  get(name: string): LaunchEnvironmentEntry | undefined
  getFrom(name: string, sources: readonly LaunchEnvironmentSource[]): LaunchEnvironmentEntry | undefined
}

/** Copies the layers: later changes of their values do not show. */
export function createLaunchEnvironmentSnapshot(
  layers: readonly LaunchEnvironmentLayer[],
): LaunchEnvironmentSnapshot {
  // Windows ignores case in variable names, so there `Path` and `PATH` both become `process:PATH`.
  const keyOf = (source: string, name: string) =>
    `${source}:${process.platform === 'win32' ? name.toUpperCase() : name}`
  const entries = new Map<string, LaunchEnvironmentEntry>()
  for (const { source, values, path } of layers) {
    for (const [name, value] of Object.entries(values)) {
      // An undefined value is skipped, which lets a lookup fall through to the next source. Within
      // one source, a later layer replaces the same name.
      if (value !== undefined) entries.set(keyOf(source, name), { value, source, ...(path && { path }) })
    }
  }
  // Filtering the constant keeps its order whatever order the caller gives: for `['user-env',
  // 'process']` the process value still wins.
  const getFrom: LaunchEnvironmentSnapshot['getFrom'] = (name, sources) =>
    LAUNCH_ENVIRONMENT_SOURCES.filter((source) => sources.includes(source))
      .map((source) => entries.get(keyOf(source, name)))
      .find((entry) => entry !== undefined)
  return Object.freeze({ get: (name: string) => getFrom(name, LAUNCH_ENVIRONMENT_SOURCES), getFrom })
}
