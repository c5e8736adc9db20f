import { maskSecrets } from '../../base/mask-secrets.ts'
import { errorMessage } from '../../contracts/errors.ts'

/** Masked, because a failed page load quotes the page's address, and that holds the login token. */
function reportBridgeFailure(cause: unknown): void {
  process.stderr.write(`${maskSecrets(errorMessage(cause))}\n`)
}

/** The same call, whose failure is reported whether or not anybody waits for it. */
export function reported<T>(call: Promise<T>): Promise<T> {
  call.catch(reportBridgeFailure)
  return call
}

/** For work that stops the Host: the acknowledgement must leave before the channel is torn down. */
export function afterAcknowledging(work: () => void | Promise<void>): void {
  setImmediate(() => Promise.resolve().then(work).catch(reportBridgeFailure))
}
