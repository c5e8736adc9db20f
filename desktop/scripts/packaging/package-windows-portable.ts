// Builds the unsigned portable ZIP archive for Windows.
import { join } from 'node:path'
import { runCommand } from '../command.ts'
import { createWindowsPackageOptions, packageWindowsArtifact } from './package-windows.ts'

const verifier = join(import.meta.dirname, 'artifacts', 'verify-win-portable.ts')

await runCommand(() =>
  packageWindowsArtifact(createWindowsPackageOptions(verifier), 'zip', 'portable archive'),
)
