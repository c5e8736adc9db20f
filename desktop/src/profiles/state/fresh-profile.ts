import { createDesktopWebProfile } from '../catalog/creation.ts'
import type { DesktopProfileSummary } from '../catalog/discovery.ts'
import { clearDesktopProfileUsageHistory, type DesktopReleaseUserDataLocations } from './usage.ts'

/** History is kept by folder, so an earlier profile of this name would pass its checkpoints on. */
export function createFreshDesktopProfile(
  homeDir: string,
  name: string,
  locations: DesktopReleaseUserDataLocations,
): DesktopProfileSummary {
  const profile = createDesktopWebProfile(homeDir, name)
  clearDesktopProfileUsageHistory(locations, profile.dir)
  return profile
}
