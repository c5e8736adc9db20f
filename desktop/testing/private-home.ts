// Runs before every test file: whatever a test or its children do, they do it in a home of their own.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll } from 'vitest'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'tovu-home-')))
for (const name of Object.keys(process.env)) {
  if (/^(TOVU_|DESKTOP_|XDG_\w+_HOME$)/.test(name)) delete process.env[name]
}
Object.assign(process.env, { HOME: home, USERPROFILE: home })

afterAll(() => rmSync(home, { recursive: true, force: true, maxRetries: 3 }))
