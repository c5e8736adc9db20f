import { access } from 'node:fs/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { shell } from 'electron'
import { errorMessage } from '../contracts/errors.ts'

const LINUX_ANSWER_WAIT_MS = 500

/** Opens the path with its default application. Completes with an error text, which is empty on success. */
export async function openPath(path: string): Promise<string> {
  if (process.platform !== 'linux') return shell.openPath(path)
  // Electron hands the path to the Linux desktop and never answers, so silence has to count as success.
  const failure = await access(path).then(() => '', errorMessage)
  return failure || Promise.race([shell.openPath(path), delay(LINUX_ANSWER_WAIT_MS, '')])
}
