// The branding contract is the one input of a rebrand. Only the generators read it.
import { join } from 'node:path'
import { readJsonFile } from '../../src/base/json-file.ts'
import { isRecord } from '../../src/contracts/records.ts'
import { WORKSPACE_ROOT } from '../package-root.ts'

export const BRANDING_CONTRACT_PATH = join(WORKSPACE_ROOT, 'metadata', 'branding.json')

export type BrandingContract = Readonly<Record<string, unknown>>

export function readBrandingContract(): BrandingContract {
  const contract = readJsonFile(BRANDING_CONTRACT_PATH)
  return isRecord(contract) ? contract : {}
}

/** A value that is no string counts as empty. */
export function contractText(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
