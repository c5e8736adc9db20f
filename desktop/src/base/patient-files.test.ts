import { expect, test, vi } from 'vitest'
import { retryWhileRefused } from './patient-files.ts'

test.each([
  ['EBUSY', 'logs/a', 36, 3050],
  ['EACCES', 'logs/a', 1, 0],
  // A folder without rights refuses many files, and the first has shown that it means it.
  ['EPERM', 'logs/b', 7, 210],
  ['EPERM', 'state/a', 36, 3050],
  ['EPERM', 'home/a', 7, 210],
])('tries an operation that fails with %s on %s %i times, over %i ms', (code, path, attempts, patience) => {
  let waited = 0
  const operation = vi.fn(() => {
    throw Object.assign(new Error(code), { code, path })
  })
  expect(() => retryWhileRefused(operation, { wait: (ms) => (waited += ms) })).toThrow(code)
  expect([operation.mock.calls.length, waited]).toEqual([attempts, patience])
})
