/*
 * Proves that the native parts of a package work where they were installed, by running ripgrep and
 * by loading what session file locking needs on the platform.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { UNPACKED_ARCHIVE } from '../base/application-archive.ts'
import { check, hasSegment, member } from './checks.ts'

export async function checkRipgrep(): Promise<void> {
  const { rgPath } = await import('@vscode/ripgrep')
  check(hasSegment(rgPath, UNPACKED_ARCHIVE), `resolved ripgrep outside the unpacked tree: ${rgPath}`)
  check(existsSync(rgPath), `cannot find ripgrep at ${rgPath}`)
  // Running it shows more than its existence does: a binary for another platform, or one that may
  // not be executed, throws here.
  const version = execFileSync(rgPath, ['--version'], { encoding: 'utf8', windowsHide: true })
  check(/^ripgrep\s/.test(version), `received an invalid ripgrep version: ${JSON.stringify(version.trim())}`)
}

export async function checkFileLocks(installAnchor: string): Promise<void> {
  // There the session store locks with named semaphores, and no binding is shipped.
  if (process.platform === 'win32') {
    const { default: backend } = await import('@tarnel-ai/tovu-session-persistence-jsonl')
    check(
      typeof backend === 'function',
      'could not import the Windows JSONL session backend without the file-lock addon',
    )
    return
  }
  // The lookup starts at the install anchor, not at this module. A binding built for another ABI
  // already throws while it loads.
  check(
    typeof member(createRequire(installAnchor)('fs-ext'), 'flockSync') === 'function',
    "did not load the file-lock binding built for Electron's native-module ABI",
  )
}
