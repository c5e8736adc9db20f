// The branding contract is the one input of a rebrand. Only the generators read it.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../src/contracts/records.ts'
import { WORKSPACE_ROOT } from '../package-root.ts'

export const BRANDING_CONTRACT_PATH = join(WORKSPACE_ROOT, 'metadata', 'branding.json')

export type BrandingContract = Readonly<Record<string, unknown>>

export function readBrandingContract(): BrandingContract {
  const contract: unknown = JSON.parse(readFileSync(BRANDING_CONTRACT_PATH, 'utf8'))
  return isRecord(contract) ? contract : {}
}

/** A value that is no string counts as empty. */
export function contractText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
