import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { HAS_DISPLAY, IS_CONTROLLED, LOCALE } from '../process/environment.ts'
import { isRunning } from '../process/liveness.ts'
import { findChromium } from './executable.ts'

const PROFILE_WAIT_MS = 10_000

/** Chromium refuses to run as root with its sandbox on; the test type keeps its warning bars off the page. */
const EVERY_LAUNCH = ['--test-type', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : [])]

const DISABLED_FEATURES = [
  // Every frame stays in its page's process, where one conversation sees it.
  'IsolateOrigins',
  'site-per-process',
  'IsolateSandboxedIframes',
  // An application's shell has none of these.
  'BackForwardCache',
  'HttpsUpgrades',
  'LocalNetworkAccessChecks',
  'MediaRouter',
  'OptimizationHints',
  'Translate',
  // An address bar's suggestions, which cost seconds of processor time for every window.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
]

const FLAGS = [
  // Chromium ends when this pipe closes, however the main process went.
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--password-store=basic',
  '--allow-file-access-from-files',
  '--disable-site-isolation-trials',
  `--disable-features=${DISABLED_FEATURES.join(',')}`,
  '--disable-auto-reload',
  '--disable-background-networking',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-breakpad',
  '--disable-component-update',
  '--disable-default-apps',
  '--disable-extensions',
  '--disable-field-trial-config',
  '--disable-hang-monitor',
  '--disable-popup-blocking',
  '--disable-renderer-backgrounding',
  '--disable-sync',
  '--hide-crash-restore-bubble',
  `--accept-lang=${LOCALE}`,
  ...(HAS_DISPLAY ? [] : ['--headless', '--disable-gpu']),
  ...(IS_CONTROLLED ? ['--remote-debugging-port=0'] : []),
  ...EVERY_LAUNCH,
]

/** Addresses and passwords stay out of the profile. */
const PREFERENCES = { history: { saving_disabled: true }, credentials_enable_service: false }

export async function launchChromium(folder: string, relayPort: number): Promise<ChildProcess> {
  await profileReleased(folder)
  const preferences = join(folder, 'Default', 'Preferences')
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  if (!existsSync(preferences)) writeFileSync(preferences, JSON.stringify(PREFERENCES))
  rmSync(join(folder, 'DevToolsActivePort'), { force: true })

  const onlyWebSockets = [
    `--proxy-server=127.0.0.1:${relayPort}`,
    '--proxy-bypass-list=<-loopback>;http://*;https://*;wss://*',
  ]
  return spawn(findChromium(), [...FLAGS, ...onlyWebSockets, `--user-data-dir=${folder}`], {
    // Its own messages name addresses, so they go nowhere.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // Ctrl-C is for the application, which still needs its windows while it shuts down.
    detached: true,
    env: environmentFor(folder),
  })
}

/** A window without tabs or address bar exists only as a command line, which a second launch hands over. */
export async function requestAppWindow(folder: string, url: string): Promise<void> {
  const args = [...EVERY_LAUNCH, `--user-data-dir=${folder}`, `--app=${url}`]
  const [code] = await once(
    spawn(findChromium(), args, { stdio: 'ignore', env: environmentFor(folder) }),
    'exit',
  )
  if (code !== 0) throw new Error(`Chromium refused a window with status ${code}`)
}

/** Nothing of Chromium's lands outside the application's data folder. */
function environmentFor(folder: string): NodeJS.ProcessEnv {
  return { ...process.env, CHROME_CONFIG_HOME: folder, XDG_CACHE_HOME: join(folder, 'Cache') }
}

/** The Chromium of an application that was killed a moment ago may still be writing the profile. */
async function profileReleased(folder: string): Promise<void> {
  let holder: number
  try {
    holder = Number(readlinkSync(join(folder, 'SingletonLock')).split('-').at(-1))
  } catch {
    return
  }
  const deadline = Date.now() + PROFILE_WAIT_MS
  while (isRunning(holder) && Date.now() < deadline) await delay(25)
}
