export type {
  DesktopPnpm,
  DesktopPnpmBootstrap,
  DesktopPnpmHandle,
  DesktopPnpmOutcome,
} from './profiles/packages/pnpm-contract.ts'
export { apply, DesktopPnpmService, inject, name } from './profiles/packages/pnpm-service.ts'
