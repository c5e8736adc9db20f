// Runs the command that follows `--` and ends as it does. Unlike the real runner it confines nothing.
import { spawnSync } from 'node:child_process'

const [separator, program, ...args] = process.argv.slice(2)
const result =
  separator === '--' && program
    ? spawnSync(program, args, { stdio: 'inherit', windowsHide: true })
    : undefined

if (!result || result.error) {
  process.stderr.write(`windows-acl-run: ${result?.error?.message ?? 'expected -- and a command'}\n`)
  process.exitCode = 127
} else process.exitCode = result.status ?? 1
