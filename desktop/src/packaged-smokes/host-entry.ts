// Started by a packaging run the way the launcher starts the Host. The running product never starts it.
import { SCRIPT_MODE_VARIABLES } from '../base/script-mode.ts'
import { desktopError } from '../contracts/errors.ts'
import { HOST_SMOKE_ECHO } from '../contracts/packaged-smokes.ts'
import { isRecord } from '../contracts/records.ts'

const GIVE_UP_MS = 30_000

function check(condition: unknown, failure: string): asserts condition {
  if (!condition) throw desktopError(`packaged Host smoke ${failure}`)
}

const send = process.send?.bind(process)

check(process.versions.electron, 'did not start as the packaged Electron executable')
check(send, 'spawned child has no IPC channel')
check(
  SCRIPT_MODE_VARIABLES.every((name) => process.env[name] === '1'),
  'did not inherit the worker identity',
)
check(process.versions.node, 'did not start in script mode')

process.on('message', (message) => {
  if (!isRecord(message) || message.echo !== HOST_SMOKE_ECHO) return
  // An exit would drop a reply that is still on its way.
  send({ ok: true, echo: HOST_SMOKE_ECHO }, (error: Error | null) => process.exit(error ? 1 : 0))
})
send({ ok: true, pid: process.pid, node: process.versions.node })
setTimeout(() => process.exit(1), GIVE_UP_MS).unref()
