import { fileURLToPath } from 'node:url'

/** The framework's script that confines a command with Windows access control lists. */
export function upstreamRunnerPath(): string {
  return fileURLToPath(import.meta.resolve('@tarnel-ai/tovu-sandbox-windows-acl/runner'))
}
