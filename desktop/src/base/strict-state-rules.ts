import type { StateFileRules } from './state-file.ts'

/** For a file that decides whose home a start opens: every fault is refused, and nothing is repaired. */
export function strictStateRules(
  path: string,
  maxBytes: number,
  invalid: (detail: string) => Error,
): StateFileRules {
  const details = {
    'not-a-file': `state is not a regular file: ${path}`,
    'too-large': `state exceeds ${maxBytes} bytes`,
    'wrong-mode': 'state permissions must be 600',
    changed: 'state changed while it was being opened',
    'not-utf8': 'state must contain valid UTF-8',
  }
  return { maxBytes, otherMode: 'refuse', refuse: (fault) => invalid(details[fault]) }
}
