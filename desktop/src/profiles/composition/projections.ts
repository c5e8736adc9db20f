// The launcher's own patches. They end every generation's list, so no profile or user file overrides them.
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import { Config as SettingsFileConfig } from '@tarnel-ai/tovu-settings-file'
import { DESKTOP_PACKAGE_NAME } from '../../base/identity.ts'
import { desktopError } from '../../contracts/errors.ts'
import { DESKTOP_LOOPBACK_HOST } from '../../contracts/network-access.ts'
import type { DesktopShellMode } from '../../contracts/presentation.ts'
import { isStringList } from '../../contracts/records.ts'
import { type RowIndex, requiredRow, rowConfig } from './rows.ts'
import type { DesktopStartupSettings } from './startup-settings.ts'
import { windowsProviders } from './windows-providers.ts'

const SETTINGS_FILE = '@tarnel-ai/tovu-settings-file'
const DESKTOP_WEB_SERVER = `${DESKTOP_PACKAGE_NAME}/webserver`

export interface ProjectionInputs {
  readonly home: string
  readonly platform: NodeJS.Platform
  readonly settingsConfig: SettingsFileConfig
  readonly settings: DesktopStartupSettings
  readonly lanAddresses: readonly string[]
  readonly systemPresetRoot: string
  readonly telemetryOptOut: string | undefined
}

/** The settings row's configuration, bound to the home unless the row names a home of its own. */
export function settingsRowConfig(rows: RowIndex, home: string): SettingsFileConfig {
  const row = rows.get('settings')
  if (row?.name !== SETTINGS_FILE)
    throw desktopError(`desktop profile must use ${SETTINGS_FILE} in the settings row`)
  return SettingsFileConfig({ tovuHome: home, ...rowConfig(row) })
}

export function launcherProjections(rows: RowIndex, inputs: ProjectionInputs): Patch[] {
  const { settings } = inputs
  const patches = [
    { id: 'settings', config: inputs.settingsConfig },
    webRuntime(rows, inputs.lanAddresses),
    ...desktopFrame(rows, settings.mode),
    ...agentPresets(rows, inputs),
  ]
  const { name: frameworkServer } = requiredRow(rows, 'webserver')
  return [
    ...patches,
    ...(inputs.platform === 'win32' ? windowsProviders(rows) : []),
    ...webServer(rows, frameworkServer, settings.port),
    ...telemetry(rows, inputs.telemetryOptOut),
    desktopShell(rows, settings),
  ]
}

/** Ordinary browsers are admitted by the Host's own gate; the runtime never opens one. */
function webRuntime(rows: RowIndex, lanAddresses: readonly string[]): Patch {
  const config = rowConfig(requiredRow(rows, 'web-runtime'))
  const { trustedHosts: configured = [] } = config
  if (!isStringList(configured)) throw desktopError('web-runtime trustedHosts must be an array of strings')
  const trustedHosts = [...new Set([...configured, ...lanAddresses])]
  return { id: 'web-runtime', config: { ...config, openBrowser: false, trustedHosts } }
}

/** The desktop frame takes the place of the framework's root layout, and keeps its occupants. */
function desktopFrame(rows: RowIndex, mode: DesktopShellMode): Patch[] {
  if (mode === 'compatibility') return []
  return ['ui-layout', 'ui-sidebar', 'ui-conversation'].map((id) => {
    const expected = `@tarnel-ai/tovu-client-${id}`
    if (rows.get(id)?.name !== expected)
      throw desktopError(`${mode} desktop mode must use ${expected} in the ${id} row`)
    return { id, disabled: id === 'ui-layout' }
  })
}

/** Our presets and the user's own, where the market installs agents; none of the framework's. */
function agentPresets(rows: RowIndex, { home, systemPresetRoot }: ProjectionInputs): Patch[] {
  const row = rows.get('agent-presets')
  if (!row) return []
  const roots = [
    { path: systemPresetRoot, trust: 'system' },
    { path: join(home, '.agent-presets'), trust: 'user' },
  ]
  const config = {
    ...rowConfig(row),
    default: 'standard',
    roots,
    includeShippedRoot: false,
    includeUserRoot: false,
  }
  return [{ id: 'agent-presets', config }]
}

/** A change cannot give a row another package, so the framework's server is switched off and ours added. */
function webServer(rows: RowIndex, composedPackage: unknown, port: number): Patch[] {
  const name = DESKTOP_WEB_SERVER
  const config = { host: DESKTOP_LOOPBACK_HOST, port }
  if (composedPackage === name) return [{ id: 'webserver', name, disabled: false, config }]
  if (typeof composedPackage !== 'string')
    throw desktopError('desktop profile webserver row has no package identity')

  const id = 'desktop-webserver'
  const reserved = rows.get(id)
  if (reserved && reserved.name !== name)
    throw desktopError(`reserved ${id} row has a conflicting package identity`)
  return [
    { id: 'webserver', name: composedPackage, disabled: true },
    reserved ? { id, name, disabled: false, config } : { insert: [{ id, name, config }] },
  ]
}

/** Any text at all opts out, `0` and `false` included. */
function telemetry(rows: RowIndex, optOut: string | undefined): Patch[] {
  const id = 'session-telemetry-otel'
  return optOut && rows.has(id) ? [{ id, disabled: true }] : []
}

function desktopShell(rows: RowIndex, settings: DesktopStartupSettings): Patch {
  const { mode, port, networkExposure, macosMaterial, windowsMaterial } = settings
  const config = rowConfig(requiredRow(rows, 'desktop-shell'))
  return {
    id: 'desktop-shell',
    disabled: false,
    config: { ...config, mode, port, networkExposure, macosMaterial, windowsMaterial },
  }
}
