// The Ferrow bridge runs only on the user's opt-in and only as its own bundle declares it. Whatever goes
// wrong with it, the generation starts without it.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Patch } from '@tarnel-ai/korvel-plugin-loader'
import { composeEntries, type ProfileLayer } from '@tarnel-ai/tovu-app-boot'
import { unpackedArchivePath } from '../../base/application-archive.ts'
import { attempt } from '../../contracts/attempt.ts'
import type { RowMatcher } from './patch-filters.ts'
import { rowConfig } from './rows.ts'

export const FR_PACKAGE_NAME = '@ferrow/tovu-bridge-next'
export const FR_ROW_ID = 'ferrow-bridge-next'

export interface BridgeRequest {
  readonly home: string
  readonly layers: readonly ProfileLayer[]
  /** Why the bridge's bundle could not be loaded. */
  readonly loadFailure: string | undefined
  /** Some other layer named the bridge. */
  readonly conflicting: boolean
}

export interface BridgeDecision {
  readonly patches: readonly Patch[]
  readonly failure?: string
}

export const isFrEntry: RowMatcher = ({ id, name }) =>
  id === FR_ROW_ID || (typeof name === 'string' && `${name}/`.startsWith(`${FR_PACKAGE_NAME}/`))

export function isBridgeLayer(layer: ProfileLayer): boolean {
  return layer.packageName === FR_PACKAGE_NAME
}

/** The bundle's own patches, then a change that tells its row where the home and the connector are. */
export function decideBridge({ home, layers, loadFailure, conflicting }: BridgeRequest): BridgeDecision {
  if (loadFailure !== undefined) return refused(loadFailure)
  if (conflicting) return refused('conflicting FR configuration was removed')
  const layer = layers.find(isBridgeLayer)
  if (!layer) return refused('selected FR bundle layer is unavailable')
  const [row, ...others] = attempt(() => composeEntries([layer.patches])) ?? []
  if (others.length > 0 || row?.id !== FR_ROW_ID || row.name !== FR_PACKAGE_NAME || row.disabled === true) {
    return refused('FR bundle must contain one active canonical plugin entry')
  }
  // Python reads the connector, and cannot look into the archive.
  const connectorSourceDir = unpackedArchivePath(join(layer.packageDir, 'lib', 'bundled-connector'))
  if (!existsSync(join(connectorSourceDir, 'pyproject.toml')))
    return refused('FR Connector payload is unavailable')
  const config = { ...rowConfig(row), tovuHome: home, connectorSourceDir }
  return { patches: [...layer.patches, { id: FR_ROW_ID, config }] }
}

function refused(failure: string): BridgeDecision {
  return { patches: [], failure }
}
