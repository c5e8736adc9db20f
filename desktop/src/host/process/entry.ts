// The first code that runs in the Host's child process.
import { HOST_CALL_TIMEOUT_MS, type HostEnd } from '../channel/methods.ts'
import { processPort } from '../channel/process-port.ts'
import { HostRpc } from '../channel/rpc.ts'
import { ORPHAN_DEADLINE_MS } from './orphan.ts'
import { serveHost } from './serve-host.ts'

if (!process.send) throw new Error('Tovu Host must be started by the Desktop supervisor')

// Both are pipes to the main process. Once that is gone, a last line must not cut the clean-up short.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})

const rpc: HostEnd = new HostRpc(processPort(process), HOST_CALL_TIMEOUT_MS)
const { stop, announceEnd } = serveHost(rpc)

for (const signal of ['SIGTERM', 'SIGINT'] as const) {
  process.once(signal, () => {
    announceEnd()
    // The signal then does what it would have done without us, unless a plugin has taken it over.
    if (process.listenerCount(signal) === 0) process.kill(process.pid, signal)
  })
}

function endAsOrphan(): void {
  const exit = () => process.exit(0)
  // Armed also when a stop is already under way: should that hang, nobody may be left to kill us.
  setTimeout(exit, ORPHAN_DEADLINE_MS).unref()
  rpc.close()
  stop().then(exit, exit)
}

if (process.connected) process.once('disconnect', endAsOrphan)
else endAsOrphan()
