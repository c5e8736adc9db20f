import { execFileSync } from 'node:child_process'

/** Runs a module's code as the owner of the folder. Root, who may do anything, first hands it to somebody else. */
export function runAsOwner(folder: string, code: string): void {
  const nobody = process.getuid?.() === 0 ? 65534 : undefined
  if (nobody) execFileSync('chown', ['-hR', `${nobody}:${nobody}`, folder])
  // The code's imports come first, so that they may lie where only root can read.
  const drop = nobody ? `process.setgid(${nobody}); process.setuid(${nobody})\n` : ''
  execFileSync(process.execPath, ['--input-type=module', '-e', drop + code])
}
