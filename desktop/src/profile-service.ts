export {
  type DesktopCurrentProfile,
  type DesktopProfileSelection,
  DesktopProfileService,
  type DesktopProfileServiceBootstrap,
  type DesktopProfiles,
} from './profiles/service/profile-service.ts'
