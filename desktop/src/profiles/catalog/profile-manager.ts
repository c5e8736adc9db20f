export { createDesktopWebProfile } from './creation.ts'
export {
  canDeleteDesktopProfile,
  type DesktopProfileDeletionOptions,
  deleteDesktopProfile,
} from './deletion.ts'
export { type DesktopProfileSummary, listDesktopProfiles } from './discovery.ts'
export { assertDesktopProfileName } from './profile-name.ts'
export {
  beginDesktopProfileStartup,
  type DesktopProfileStartup,
  type DesktopProfileStateV2,
  readDesktopProfileState,
  selectDesktopProfile,
} from './selection.ts'
