// Started in script mode in place of the framework's ACL runner. It leaves that mode and then becomes the
// runner, so that the confined PowerShell never inherits the switch.
import { pathToFileURL } from 'node:url'
import { leaveScriptMode } from '../../base/script-mode.ts'
import { errorMessage } from '../../contracts/errors.ts'
import { upstreamRunnerPath } from './upstream-runner.ts'

const [requestedRunner, ...runnerArguments] = process.argv.slice(2)
leaveScriptMode(process.env)

try {
  const runner = upstreamRunnerPath()
  if (requestedRunner !== runner) throw new Error('desktop trampoline received an unexpected ACL runner')
  process.argv = [process.execPath, runner, ...runnerArguments]
  await import(pathToFileURL(runner).href)
} catch (cause) {
  process.stderr.write(`windows-acl-run: desktop trampoline: ${errorMessage(cause)}\n`)
  process.exitCode = 127
}
