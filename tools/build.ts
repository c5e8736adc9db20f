import { createHash } from 'node:crypto'
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runChild, runCommand } from '../desktop/scripts/command.ts'
import { buildStandIns } from './build-stand-ins.ts'
import { sourceFiles, WORKSPACE_ROOT } from './workspace.ts'

// Inside `lib`, so that cleaning the outputs also forgets that they were built.
const STAMP = join(WORKSPACE_ROOT, 'desktop', 'lib', '.built-from')

function sourceFingerprint(): string {
  const hash = createHash('sha256')
  for (const path of sourceFiles(WORKSPACE_ROOT).filter((file) => !/\.(test\.tsx?|md)$/.test(file))) {
    // Size and modification time stand in for the content, so a file that was merely touched
    // counts as changed.
    const { size, mtimeMs } = statSync(path)
    hash.update(`${path}\0${size}\0${mtimeMs}\0`)
  }
  return hash.digest('hex')
}

await runCommand(async () => {
  const fresh = existsSync(STAMP) && readFileSync(STAMP, 'utf8') === sourceFingerprint()
  if (fresh && process.argv.includes('--when-stale')) return
  console.log('Building the framework stand-ins…')
  await buildStandIns()
  await runChild(process.execPath, [join(WORKSPACE_ROOT, 'desktop', 'scripts', 'build', 'build.ts')])
  // Written last, so that a build that throws is not recorded as done.
  writeFileSync(STAMP, sourceFingerprint())
})
