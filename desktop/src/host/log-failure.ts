import type { Context } from '@tarnel-ai/korvel'
import { errorMessage } from '../contracts/errors.ts'

/** A handler that writes a failure to the Host's log, after the words that say what failed. */
export function logFailure(ctx: Context, what: string): (cause: unknown) => void {
  return (cause) => ctx.logger.error(`tovu-plugin-desktop: ${what}: ${errorMessage(cause)}`)
}
