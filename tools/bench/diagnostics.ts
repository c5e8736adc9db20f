/*
 * Checks how the cost of masking secrets and of exporting diagnostics grows with the input. Each
 * benchmark compares a large input with a small one of the same kind, so its ratio shows growth,
 * not absolute speed. Masking is timed within this process, while each export runs in a new Node
 * process that reports its own peak memory.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { maskSecrets } from '../../desktop/src/base/mask-secrets.ts'
import { replaceFile } from '../../desktop/src/base/state-file.ts'
import { MAX_DIAGNOSTIC_EVIDENCE_BYTES } from '../../desktop/src/diagnostics/archive/export.ts'
import { compare, millisecondsOf } from './compare.ts'

const MiB = 1024 * 1024

/** Long runs of each thing that a rule begins to match and then cannot finish. */
function hostileText(bytes: number): string {
  const runs = [
    ['http://a/', '.'],
    ['http://a/?', 'key=1&'],
    ['"token":"', '\\\\'],
    ['', 'token=" '],
    ['token', ' '],
    ['_', 'a'],
    ['Bearer', ' '],
    ['', 'Cookie '],
  ] as const
  // Every run gets an equal share: of 8 MiB each has 1 MiB, or 174,762 repeats of the six
  // characters `key=1&`, as `repeat` drops the fraction.
  return runs
    .map(([opening, piece]) => opening + piece.repeat(bytes / runs.length / piece.length))
    .join('!\n')
}

export function masking() {
  const masked = (text: string) => () => millisecondsOf(() => maskSecrets(text))
  // Eight times the text should take about eight times as long; quadratic matching would take
  // about 64 times.
  return compare(9, masked(hostileText(8 * MiB)), masked(hostileText(MiB)))
}

export function archiveExport(folder: string) {
  // Text that does not compress, so that the archive is as large as its evidence.
  function peakMiB(name: string, mebibytes: number) {
    const userData = join(folder, name)
    // Written once, before the first run, and read again by each run.
    for (let segment = 1; segment <= mebibytes; segment++) {
      replaceFile(join(userData, 'logs', `tovu-2026-01-01.${segment}.log`), randomBytes(MiB))
    }
    // The size check keeps an export that left evidence out from passing as a frugal one.
    const script = `const { exportDesktopDiagnostics } = await import('${import.meta.resolve('../../desktop/src/diagnostics/archive/export.ts')}')
      const archive = await exportDesktopDiagnostics(${JSON.stringify(userData)}, { appVersion: '1.0.0' })
      if (fs.statSync(archive).size < ${mebibytes * MiB}) throw new Error('the archive lacks evidence')
      // Not resourceUsage(): its peak begins at that of the parent.
      const [, peakKiB] = /VmHWM:(.*)kB/.exec(fs.readFileSync('/proc/self/status', 'utf8'))
      process.stdout.write(String(peakKiB / 1024))`
    return async () => Number(execFileSync(process.execPath, ['-e', script]))
  }
  return compare(3, peakMiB('largest', MAX_DIAGNOSTIC_EVIDENCE_BYTES / MiB), peakMiB('small', 1))
}
