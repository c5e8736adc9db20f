// The computer gets and loses addresses, as with Wi-Fi, a VPN or a docking station that connects at log-on.
import { spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { SHELL_EXECUTABLE } from 'stand-in-shell/client'
import { test } from 'vitest'
import { outputPath } from '../desktop/src/base/package-paths.ts'
import { temporaryFolder, writeFiles } from '../desktop/testing/files.ts'
import { withPlugin } from '../desktop/testing/host.ts'
import { Machine } from './machine.ts'

const IN_ITS_OWN_NETWORK = `#!/bin/sh
exec unshare --net sh -c '
  ip link set lo up && ip link add office type veth peer name socket && ip link set office up && ip link set socket up
  exec "$0" "$@"' '${SHELL_EXECUTABLE}' '${outputPath('main.js')}' "$@"
`

const CHANGES = `for change in 1 2 3 4 5
do
  ip address add 192.0.2.1/24 dev office; sleep 0.04
  ip address delete 192.0.2.1/24 dev office; sleep 0.04
done`

test('a start survives a network that changes while the page loads', async (context) => {
  const { status } = spawnSync('unshare', ['--net', 'ip', 'link', 'add', 'type', 'veth'])
  if (status !== 0) context.skip('no right to make a network')
  const executable = join(temporaryFolder({ application: IN_ITS_OWN_NETWORK }), 'application')
  chmodSync(executable, 0o700)
  const machine = new Machine(context, { executable })
  const plugin = `const { spawn } = await import('node:child_process')
    let served = 0
    ctx.on('webserver/index-inject', () => {
      // The sign-in before the page is served one, too.
      if (++served === 2) spawn('sh', ['-c', ${JSON.stringify(CHANGES)}], { stdio: 'ignore' })
    })`
  writeFiles(machine.tovuHome, withPlugin(plugin))
  await machine.start()
})
