import { isRecord } from '../contracts/records.ts'

/** Chromium's number for a load that another navigation replaced. */
export const LOAD_ABORTED = -3

/** By its number: Electron leaves the name empty when the document had already begun to arrive. */
export function isAbortedLoad(cause: unknown): boolean {
  return isRecord(cause) && cause.errno === LOAD_ABORTED
}
