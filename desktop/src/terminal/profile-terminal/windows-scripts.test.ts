/*
 * Checks that a product name full of special characters is escaped for each kind of quoting it
 * lands in: PowerShell's double and single quotes, and a bare `echo`.
 */
import { expect, test } from 'vitest'
import { commandPromptWelcome, powerShellWelcome } from './windows-scripts.ts'

test('the name of a rebranded product is only text in both welcomes', () => {
  const name = `R&D's "$1"`
  expect(powerShellWelcome(name)).toContain('Write-Host "R&D\'s `"`$1`" ')
  expect(powerShellWelcome(name)).toContain(`Write-Host 'Restart R&D''s "$1" after`)
  expect(commandPromptWelcome(name)).toContain("echo(R^&D's")
  expect(commandPromptWelcome(name)).toContain("echo(Restart R^&D's")
})
