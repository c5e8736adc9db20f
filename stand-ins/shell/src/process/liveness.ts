import { existsSync, readFileSync } from 'node:fs'

const HAS_PROC = existsSync('/proc/self/stat')

/** The fields of a process's `stat` that follow its name, or nothing when it is gone or /proc is absent. */
export function processStatus(pid: number): string[] | undefined {
  try {
    const text = readFileSync(`/proc/${pid}/stat`, 'utf8')
    return text.slice(text.lastIndexOf(')') + 2).split(' ')
  } catch {
    return undefined
  }
}

/** Tells a process from a later one that was given the same id. */
export function startTime(pid: number): string {
  return processStatus(pid)?.[19] ?? ''
}

/** A process that has ended counts as gone even while nobody has collected its status. */
export function isRunning(pid: number): boolean {
  if (HAS_PROC) return !['Z', 'X', undefined].includes(processStatus(pid)?.[0])
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** Ends a process, or with a negative id a whole group, if it still exists. */
export function kill(pid: number, signal: NodeJS.Signals = 'SIGKILL'): void {
  try {
    process.kill(pid, signal)
  } catch {
    // Already gone.
  }
}
