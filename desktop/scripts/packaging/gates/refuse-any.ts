import { desktopError } from '../../../src/contracts/errors.ts'

/** Fails with the complaint and the offending entries, if there are any. */
export function refuseAny(entries: readonly string[], complaint: string, suffix = ''): void {
  if (entries.length > 0) throw desktopError(`${complaint}: ${entries.join(', ')}${suffix}`)
}
