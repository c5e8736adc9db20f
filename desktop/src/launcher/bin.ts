#!/usr/bin/env node
import { DESKTOP_PACKAGE_NAME } from '../base/identity.ts'
import { errorDetail } from '../contracts/errors.ts'
import { runDesktopCli } from './command/run.ts'
import { isEntryScript } from './entry-script.ts'

export { DESKTOP_CLI_HELP, parseDesktopCli } from './command/arguments.ts'
export { defaultDesktopUserDataDirectory } from './command/data-folder.ts'
export { runDesktopCli }

// Importing this module only provides its exports; the command runs when the file itself is
// started.
if (isEntryScript(import.meta.filename)) {
  try {
    // Setting the code, rather than calling process.exit, lets pending output drain first.
    process.exitCode = await runDesktopCli(process.argv.slice(2))
  } catch (cause) {
    process.stderr.write(`${DESKTOP_PACKAGE_NAME}: ${errorDetail(cause)}\n`)
    process.exitCode = 1
  }
}
