// The `desktop` profile as the launcher composes it for Windows, with a probe plugin of its own.
import { cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import type { PreparedDesktopProfile } from '../../../src/profile.ts'
import { FR_PACKAGE_NAME, FR_ROW_ID } from '../../../src/profiles/composition/ferrow-bridge.ts'
import type { Installation } from '../installation.ts'
import { installedPath, writeFolder } from '../scratch.ts'

export interface BridgeSelection {
  readonly isRequested: boolean
  readonly isBroken: boolean
}

const PROBE_ROW = {
  id: 'desktop-host-services-smoke-plugin',
  name: 'tovu-desktop-host-services-smoke-plugin',
}

/** Newer than any shipped bridge, so that it is the copy selected; and its patch file does not exist. */
const BROKEN_BRIDGE = {
  name: FR_PACKAGE_NAME,
  version: '99.0.0',
  tovu: { bundle: { patch: './missing.patch.yml' } },
}

export async function composeProfile(
  installation: Installation,
  home: string,
  bridge: BridgeSelection,
): Promise<PreparedDesktopProfile> {
  const { prepareDesktopProfile } = await installation.load('profile')
  if (bridge.isBroken) {
    const { dir } = prepareDesktopProfile('1', home, 'win32').profile
    writeFolder(installedPath(dir, FR_PACKAGE_NAME), { 'package.json': JSON.stringify(BROKEN_BRIDGE) })
  }
  return prepareDesktopProfile('1', home, 'win32', undefined, undefined, undefined, {
    frEnabled: bridge.isRequested,
  })
}

export function installProbePlugin(profileDir: string): void {
  const folder = installedPath(profileDir, PROBE_ROW.name)
  mkdirSync(installedPath(profileDir), { recursive: true })
  // Fails on an existing entry, which a recursive copy would merge into.
  mkdirSync(folder)
  cpSync(join(import.meta.dirname, 'fixtures', 'host-services-plugin'), folder, { recursive: true })
}

export function bootPatches({ patches, frEnabled, homeDir }: PreparedDesktopProfile): Patch[] {
  // Never the account state of whoever runs the command.
  const privateBridge = {
    id: FR_ROW_ID,
    config: { tovuHome: homeDir, stateRoot: join(homeDir, 'fr-smoke-state') },
  }
  // The probe comes before `desktop-pnpm`, so its injection has to hold it back.
  return [{ insert: [PROBE_ROW] }, ...patches, ...(frEnabled ? [privateBridge] : [])]
}
