// `npm run bench [-- --json] [name…]`: what the product costs over the barest thing that does the same job, and
// what a start costs in a home with years of history or many plugins over one in an empty home.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { runCommand } from '../../desktop/scripts/command.ts'
import { memory, start, startAfterYears } from './application.ts'
import { archiveExport, masking } from './diagnostics.ts'
import { addHistory, addPlugins } from './grown-homes.ts'
import { edge, gate } from './network.ts'

/**
 * `target` is the highest acceptable ratio of `measured` to `against`, so `start` may take twice
 * as long as the bare application. `unit` is only a label: each `measure` must already return
 * numbers in it. It receives an empty folder and must return a promise, since the cleanup below
 * hangs on that.
 */
const BENCHMARKS = [
  { name: 'start', measure: start, unit: 'ms', target: 2 },
  { name: 'history', measure: startAfterYears(addHistory), unit: 'ms', target: 1.3 },
  { name: 'plugins', measure: startAfterYears(addPlugins), unit: 'ms', target: 1.3 },
  { name: 'memory', measure: memory, unit: 'MiB', target: 1.75 },
  { name: 'gate', measure: gate, unit: 'ms', target: 1.1 },
  { name: 'edge', measure: edge, unit: 'ms', target: 1.25 },
  { name: 'masking', measure: masking, unit: 'ms', target: 10 },
  { name: 'export', measure: archiveExport, unit: 'MiB', target: 2 },
]

await runCommand(async () => {
  const { values, positionals } = parseArgs({
    options: { json: { type: 'boolean' } },
    allowPositionals: true,
  })
  const rows = []
  for (const { name, measure, unit, target } of BENCHMARKS) {
    // Without names everything runs. A name that matches no entry selects nothing and raises no
    // error.
    if (positionals.length > 0 && !positionals.includes(name)) continue
    // Progress goes to stderr, so that stdout holds nothing but the result and `--json` can be
    // parsed.
    console.error(`Measuring ${name}…`)
    const folder = mkdtempSync(join(tmpdir(), 'tovu-bench-'))
    const { measured, against } = await measure(folder).finally(() =>
      rmSync(folder, { recursive: true, force: true }),
    )
    // Rounded before it is compared: with a target of 1.3, a ratio of 1.304 still holds and 1.306
    // does not.
    const ratio = Number((measured / against).toFixed(2))
    rows.push({
      name,
      measured: `${measured.toFixed(0)} ${unit}`,
      against: `${against.toFixed(0)} ${unit}`,
      ratio,
      target,
      holds: ratio <= target,
    })
  }
  if (values.json)
    console.log(JSON.stringify(rows.map(({ name, ratio, target }) => ({ name, ratio, target }))))
  else console.table(Object.fromEntries(rows.map(({ name, ...row }) => [name, row])))
})
