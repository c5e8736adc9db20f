import { maskSecrets } from '../../src/base/mask-secrets.ts'

/** Ends the verification with this sentence unless the condition holds. */
export function check(condition: unknown, failure: string): asserts condition {
  if (!condition) throw new Error(failure)
}

/** For a failure that quotes an address, which may hold the token of whoever runs the command. */
export function checkUrl(condition: unknown, failure: string, url: string): asserts condition {
  check(condition, `${failure}: ${maskSecrets(url)}`)
}
