// The lock is a folder with one subfolder, which is named after the owner and serves as its inbox.
// A rename onto a folder succeeds only while that is empty, so taking over from a dead owner has no race.
import * as fs from 'node:fs'
import { join } from 'node:path'
import { isRunning, startTime } from './liveness.ts'

export interface Launch {
  argv: string[]
  cwd: string
  data: unknown
}

const ATTEMPTS = 20

/** Returns the lock's release, or nothing after handing this launch to the running owner. */
export function takeInstanceLock(
  folder: string,
  launch: Launch,
  onLaunch: (launch: Launch) => void,
): (() => void) | undefined {
  const lock = join(folder, 'SingletonLock')
  const self = `${process.pid}-${startTime(process.pid)}`
  const draft = `${lock}.${self}`
  fs.mkdirSync(join(draft, self), { recursive: true, mode: 0o700 })
  try {
    for (let attempt = 1; ; attempt++) {
      try {
        if (handOver(lock, launch, draft)) return undefined
        fs.renameSync(draft, lock)
        return watchInbox(join(lock, self), onLaunch)
      } catch (error) {
        // Another launch took or released the lock between two steps.
        if (attempt === ATTEMPTS) throw error
      }
    }
  } finally {
    fs.rmSync(draft, { recursive: true, force: true })
  }
}

function handOver(lock: string, launch: Launch, draft: string): boolean {
  const [owner] = fs.existsSync(lock) ? fs.readdirSync(lock) : []
  if (!owner) return false
  const pid = Number.parseInt(owner, 10)
  if (!isRunning(pid) || owner !== `${pid}-${startTime(pid)}`) {
    fs.rmSync(join(lock, owner), { recursive: true, force: true })
    return false
  }
  const message = `${draft}.json`
  fs.writeFileSync(message, JSON.stringify(launch), { mode: 0o600 })
  try {
    fs.renameSync(message, join(lock, owner, `${process.pid}.json`))
  } finally {
    fs.rmSync(message, { force: true })
  }
  return true
}

function watchInbox(inbox: string, onLaunch: (launch: Launch) => void): () => void {
  const collect = () => {
    for (const name of fs.existsSync(inbox) ? fs.readdirSync(inbox) : []) {
      const launch: Launch = JSON.parse(fs.readFileSync(join(inbox, name), 'utf8'))
      fs.rmSync(join(inbox, name))
      onLaunch(launch)
    }
  }
  const watcher = fs.watch(inbox, collect)
  collect()
  return () => {
    watcher.close()
    fs.rmSync(inbox, { recursive: true, force: true })
  }
}
