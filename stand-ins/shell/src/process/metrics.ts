/*
 * Reads processor and memory use, for this process from Node and for a set of processes from
 * Linux's /proc. `processMetrics` lists the numeric entries there, keeps this process and members
 * of the wanted groups, and hands each one's `stat` fields to `measure`, which adds its command
 * line and memory. Without /proc the list is empty. `cpuUsageMeter` is separate and keeps its last
 * reading in a closure.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { uptime } from 'node:os'
import { processStatus } from './liveness.ts'

/**
 * The unit of `stat` fields 11, 12 and 19: with 60 seconds of uptime, a start at tick 5000 means
 * an age of 10 seconds.
 */
const TICKS_PER_SECOND = 100
const PROCESS_TYPES: Record<string, Electron.ProcessMetric['type']> = {
  renderer: 'Tab',
  'gpu-process': 'GPU',
  utility: 'Utility',
  zygote: 'Zygote',
}

/** Each reading covers the time since the one before. */
export function cpuUsageMeter(): () => Electron.CPUUsage {
  let previous = { at: performance.now(), usage: process.cpuUsage() }
  return () => {
    const { user, system } = process.cpuUsage(previous.usage)
    // Both sides are microseconds: 50,000 of processor time within one second gives 5 percent.
    const elapsedMicroseconds = (performance.now() - previous.at) * 1000
    previous = { at: performance.now(), usage: process.cpuUsage() }
    return { percentCPUUsage: ((user + system) / elapsedMicroseconds) * 100, idleWakeupsPerSecond: 0 }
  }
}

/** This process and the members of the given process groups, as far as /proc describes them. */
export function processMetrics(groups: readonly number[]): Electron.ProcessMetric[] {
  const pids = existsSync('/proc') ? readdirSync('/proc').map(Number).filter(Number.isInteger) : []
  return pids.flatMap((pid) => {
    const status = processStatus(pid)
    // Counted from after the name, field 2 is the process group.
    if (!status || (pid !== process.pid && !groups.includes(Number(status[2])))) return []
    try {
      return [measure(pid, status)]
    } catch {
      return [] // It ended meanwhile.
    }
  })
}

function measure(pid: number, status: string[]): Electron.ProcessMetric {
  const type = /--type=([\w-]+)/.exec(readFileSync(`/proc/${pid}/cmdline`, 'utf8'))?.[1] ?? ''
  const memory = readFileSync(`/proc/${pid}/status`, 'utf8')
  const kibibytes = (name: string) => Number(new RegExp(`${name}:\\s*(\\d+)`).exec(memory)?.[1] ?? 0)
  // At least one tick, so that a process that has just started does not divide by zero below.
  const age = Math.max(uptime() - Number(status[19]) / TICKS_PER_SECOND, 1 / TICKS_PER_SECOND)
  const busy = (Number(status[11]) + Number(status[12])) / TICKS_PER_SECOND
  return {
    pid,
    type: pid === process.pid ? 'Browser' : (PROCESS_TYPES[type] ?? 'Unknown'),
    creationTime: Date.now() - age * 1000,
    cpu: { percentCPUUsage: (busy / age) * 100, idleWakeupsPerSecond: 0 },
    memory: { workingSetSize: kibibytes('VmRSS'), peakWorkingSetSize: kibibytes('VmHWM') },
  }
}
