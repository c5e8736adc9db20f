import { spawnSync } from 'node:child_process'

/** Also true of an orphan that has died, which still answers signals where nobody reaps it. */
export function hasEnded(pid: number): boolean {
  const state = spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout
  return !/^\s*[^Z\s]/.test(state)
}
