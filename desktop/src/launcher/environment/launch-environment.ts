import type { LaunchEnvironmentSnapshot } from '@tarnel-ai/tovu-launch-environment'

/** The launch environment in which `TOVU_HOME` always reads as the home that this start chose. */
export function withDesktopTovuHome(
  environment: LaunchEnvironmentSnapshot,
  homeDir: string,
): LaunchEnvironmentSnapshot {
  const home = Object.freeze({ value: homeDir, source: 'process' } as const)
  const isHome = (name: string) => name.toUpperCase() === 'TOVU_HOME'
  return Object.freeze<LaunchEnvironmentSnapshot>({
    get: (name) => (isHome(name) ? home : environment.get(name)),
    getFrom: (name, sources) =>
      isHome(name) && sources.includes('process') ? home : environment.getFrom(name, sources),
  })
}
