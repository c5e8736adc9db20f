import {
  LAUNCH_ENVIRONMENT_SOURCES,
  type LaunchEnvironmentLayer,
  type LaunchEnvironmentSnapshot,
} from '@tarnel-ai/tovu-launch-environment'

/**
 * The snapshot as plain data from which the Host builds an equal one, shadowed values included. A snapshot
 * cannot be listed, but the launcher has loaded every layer into its own environment, which has the names.
 */
export function serializeHostEnvironment(
  snapshot: LaunchEnvironmentSnapshot,
  environment: NodeJS.ProcessEnv = process.env,
): LaunchEnvironmentLayer[] {
  const names = [...new Set([...Object.keys(environment), 'TOVU_HOME'])]
  return LAUNCH_ENVIRONMENT_SOURCES.map((source) => {
    const entries = names.flatMap((name) => {
      const entry = snapshot.getFrom(name, [source])
      return entry ? [{ name, ...entry }] : []
    })
    const values = Object.fromEntries(entries.map(({ name, value }) => [name, value]))
    return { source, values, path: entries.find((entry) => entry.path !== undefined)?.path }
  })
}
