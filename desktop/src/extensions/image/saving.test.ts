/*
 * Runs a save in a child process whose resources are limited by the shell, and checks that a
 * failure leaves the folder as it was. The limits bind only that process, not the test runner.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../testing/files.ts'

test.for([
  ['no file can be opened', '-n 256', `try { for (;;) openSync('/dev/null') } catch {}`, 'EMFILE'],
  ['the write stops halfway', '-f 1', '', 'EFBIG'],
] as const)('leaves the earlier picture, and only that, when %s', ([, limit, preparation, code]) => {
  const cwd = temporaryFolder({ 'dog.png': 'earlier' })
  // `dog.png` exists already, so the halted write is to `dog-2.png`, which must be gone
  // afterwards.
  const script = `import { openSync } from 'node:fs'
    import { saveUnderFreeName } from '${import.meta.resolve('./saving.ts')}'
    ${preparation}
    await saveUnderFreeName('dog.png', new Uint8Array(100_000))`
  // The shell receives Node's path as `$0` and the script as `$1`, so neither needs quoting inside
  // the command.
  const limited = `ulimit ${limit}; exec "$0" --input-type=module -e "$1"`
  const { stderr } = spawnSync('/bin/sh', ['-c', limited, process.execPath, script], {
    cwd,
    encoding: 'utf8',
  })

  expect(stderr).toMatch(new RegExp(`出图成功但写文件失败：.*${code}`))
  expect([readdirSync(cwd), readFileSync(join(cwd, 'dog.png'), 'utf8')]).toEqual([['dog.png'], 'earlier'])
})
