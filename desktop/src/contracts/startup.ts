export const DESKTOP_STARTUP_STAGES = [
  'platform-ready',
  'shell-environment',
  'user-login',
  'runtime-bootstrap',
  'profile-selection',
  'profile-composition',
  'host-boot',
  'renderer-startup',
  'health-commit',
] as const

/** Where a start is, and so what a failure is named after in the lifecycle record and in recovery. */
export type DesktopStartupFailureStage = (typeof DESKTOP_STARTUP_STAGES)[number]
