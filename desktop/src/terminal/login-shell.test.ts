/*
 * Checks the parser on hand-made output, and the capture on a real bash whose `.bash_profile`
 * misbehaves. The parser cases need no shell; the other two must be ended by the time limit and by
 * the byte limit.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import { hasEnded } from '../../testing/processes.ts'
import { requireProgram } from '../../testing/programs.ts'
import { captureLoginShellEnvironment, parseShellEnvironment } from './login-shell.ts'

const payload = (...records: string[]) => Buffer.from(`${records.join('\0')}\0`)

test('takes the records between the markers, with their values whole', () => {
  // `EMPTY` comes twice and the later, empty value wins; `EQUALS` is cut at its first `=` only.
  const output = payload(
    'noise',
    'start',
    'LINES=一\n二',
    'EQUALS=a=b',
    'EMPTY=old',
    'EMPTY=',
    'end',
    'trailing',
  )
  expect(parseShellEnvironment(output, 'start', 'end')).toEqual({ LINES: '一\n二', EQUALS: 'a=b', EMPTY: '' })
})

// In the second case the end marker is there, but before the start marker, where it does not
// count.
test.for([
  [['A=1', 'end'], 'did not emit its start marker'],
  [['end', 'start', 'A=1'], 'did not emit its end marker'],
  [['start', 'invalid', 'end'], 'emitted an invalid record'],
  [['start', '=nameless', 'end'], 'emitted an invalid record'],
] as const)('refuses the output %j', ([records, complaint]) => {
  expect(() => parseShellEnvironment(payload(...records), 'start', 'end')).toThrow(complaint)
})

test('gives up at the deadline on a background job that holds the output, and ends it', async (context) => {
  const bash = requireProgram('bash', context)
  // The job inherits the shell's output and would hold it open for ten minutes.
  const home = temporaryFolder({ '.bash_profile': 'sleep 600 &\necho $! > job\n' })
  await expect(captureLoginShellEnvironment(bash, home, { HOME: home }, 1500)).rejects.toThrow(
    'desktop shell environment timed out after 1500ms',
  )
  // On a busy machine the shell may not have got that far.
  const job = existsSync(join(home, 'job')) && Number(readFileSync(join(home, 'job'), 'utf8'))
  // A file not yet there gives false and one still empty gives 0; both skip the check.
  if (job) await expect.poll(() => hasEnded(job), { timeout: 30_000 }).toBe(true)
})

test('stops a shell that floods its output', async (context) => {
  const bash = requireProgram('bash', context)
  // `yes` never ends by itself, so the byte limit has to trip long before the minute is up.
  const home = temporaryFolder({ '.bash_profile': 'yes\n' })
  await expect(captureLoginShellEnvironment(bash, home, { HOME: home }, 60_000)).rejects.toThrow(
    'desktop shell environment exceeded 1048576 bytes',
  )
})
