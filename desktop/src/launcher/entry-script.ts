import { realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import { attempt } from '../contracts/attempt.ts'

/** Whether the process was started on this module. npm installs a command as a link, so real paths count. */
export function isEntryScript(modulePath: string, script = process.argv[1]): boolean {
  if (!script) return false
  // Tried first, because a path inside the application archive must not go through a real-path lookup.
  if (resolve(script) === modulePath) return true
  return attempt(() => realpathSync(script) === realpathSync(modulePath)) ?? false
}
