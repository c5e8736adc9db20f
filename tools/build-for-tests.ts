// Many tests run the built application, and must not pass on one that is older than its source.
import { join } from 'node:path'
import { runChild } from '../desktop/scripts/command.ts'

export default () => runChild(process.execPath, [join(import.meta.dirname, 'build.ts'), '--when-stale'])
