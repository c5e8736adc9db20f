import type { DesktopReleaseChannel } from '../contracts/updates.ts'

export interface DesktopProductIdentity {
  readonly releaseChannel: DesktopReleaseChannel
  readonly packageName: string
  readonly productName: string
  readonly productNameEn: string
  readonly executableName: string
  readonly appId: string
}

export const DESKTOP_PRODUCT_IDENTITY: DesktopProductIdentity = Object.freeze({
  releaseChannel: 'stable',
  packageName: 'tovu-plugin-desktop',
  productName: 'Calvex智能体',
  productNameEn: 'Calvex Agent',
  executableName: 'CalvexAgent',
  appId: 'ai.dravel.agent',
})

export const DESKTOP_RELEASE_CHANNEL = DESKTOP_PRODUCT_IDENTITY.releaseChannel
export const DESKTOP_PACKAGE_NAME = DESKTOP_PRODUCT_IDENTITY.packageName
export const DESKTOP_PRODUCT_NAME = DESKTOP_PRODUCT_IDENTITY.productName
export const DESKTOP_PRODUCT_NAME_EN = DESKTOP_PRODUCT_IDENTITY.productNameEn
export const DESKTOP_EXECUTABLE_NAME = DESKTOP_PRODUCT_IDENTITY.executableName
export const DESKTOP_APP_ID = DESKTOP_PRODUCT_IDENTITY.appId

/** All launcher state lives in a folder of this name; renaming it needs a move like the legacy one. */
export const DESKTOP_DATA_DIRECTORY_NAME = DESKTOP_EXECUTABLE_NAME
export const LEGACY_DESKTOP_DATA_DIRECTORY_NAME = 'Tovu Desktop'

/** Packages that the launcher owns, and that are therefore never a profile's plugin. */
export const DESKTOP_PACKAGE_NAMES: ReadonlySet<string> = new Set([DESKTOP_PACKAGE_NAME])
