// What the private `tovu` shims run. They start the application's executable in script mode on this file,
// which turns that process into one clean invocation of the framework's own command.
import { dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { resolveProfileDir } from '@tarnel-ai/tovu-app-boot'
import { resolveTovuHome } from '@tarnel-ai/tovu-home-paths'
import { isInsideArchive } from '../base/application-archive.ts'
import { leaveScriptMode } from '../base/script-mode.ts'
import { errorDetail } from '../contracts/errors.ts'
import { isOneOf } from '../contracts/records.ts'
import { assertDesktopProfileName } from '../profiles/catalog/profile-name.ts'
import { adoptInstalledPackages, keepInstalledLayout } from '../profiles/packages/accept-installed.ts'
import { withoutForwardedDesktopPnpmPolicy } from '../profiles/packages/policy.ts'
import { installProfilePackageResolver } from '../profiles/resolution/module-resolution.ts'
import { packagedDependencyPath } from '../profiles/resolution/packaged-runtime-path.ts'
import { isEntryScript } from './entry-script.ts'

export { leaveScriptMode as clearDesktopRunAsScript }

const DEFAULT_PROFILE_VARIABLE = 'TOVU_DESKTOP_DEFAULT_PROFILE'
const GLOBAL_MODES = ['web', '--help', '-h', '--version', '-V']
/**
 * Located from this module's own URL. Whether it lies inside the archive later decides if a
 * resolver is installed.
 */
const FRAMEWORK_COMMAND = packagedDependencyPath(import.meta.url, '@tarnel-ai/tovu/lib/bin.js')

interface FrameworkCommand {
  runCli(options: { allowDesktopProfile: boolean }): Promise<unknown>
}

/**
 * Adds the default profile unless the arguments start with a global mode or name a profile, even
 * an empty one. The flag goes behind "plugin", so "plugin update" becomes "plugin --profile
 * desktop update"; otherwise it goes first. The default name is checked even when it is not used.
 */
export function withDefaultDesktopProfile(args: readonly string[], profileName: string): string[] {
  assertDesktopProfileName(profileName)
  const [first, ...rest] = args
  if (isOneOf(GLOBAL_MODES, first) || args.some((arg) => /^--profile(?:=|$)/.test(arg))) return [...args]
  return first === 'plugin' ? [first, '--profile', profileName, ...rest] : ['--profile', profileName, ...args]
}

/**
 * The first profile with a non-empty name counts. For "--profile= --profile work" the values are
 * an empty string, "work" and undefined, so the result is "work". "web" at the front selects the
 * profile of that name whatever flags follow.
 */
export function selectedDesktopCliProfile(args: readonly string[]): string | undefined {
  if (args[0] === 'web') return 'web'
  return args
    .map((arg, index) => (arg === '--profile' ? args[index + 1] : /^--profile=(.*)/s.exec(arg)?.[1]))
    .find((name) => name)
}

export function desktopCliProfileManifestUrl(profileName: string, environment: NodeJS.ProcessEnv): string {
  return pathToFileURL(join(profileFolder(profileName, environment), 'package.json')).href
}

function profileFolder(profileName: string, environment: NodeJS.ProcessEnv): string {
  const home = resolveTovuHome(undefined, environment)
  const dir = resolveProfileDir(profileName, home)
  // Whatever the framework lets through, a flag must never lead us anywhere else.
  if (dirname(dir) !== join(home, 'profiles')) {
    throw new Error(`tovu-desktop: unsafe CLI profile path for ${JSON.stringify(profileName)}`)
  }
  return dir
}

/** Edits the environment and the argument list in place, since the framework reads the process's own. */
export async function runDesktopTovuCli(
  environment: NodeJS.ProcessEnv = process.env,
  load: (url: string) => Promise<FrameworkCommand> = (url) => import(url),
  argv: string[] = process.argv,
): Promise<void> {
  // Removed before the framework loads, so that neither it nor the processes it starts inherit the
  // variable.
  const defaultProfile = takeDefaultProfile(environment)
  leaveScriptMode(environment)
  // Cuts off what follows the executable and the script but keeps the array itself, which is
  // refilled below. Code that already holds a reference to it therefore sees the new arguments.
  const given = argv.splice(2)
  const args = withoutForwardedDesktopPnpmPolicy(
    defaultProfile === undefined ? given : withDefaultDesktopProfile(given, defaultProfile),
  )
  argv.push(...args)

  const profileName = selectedDesktopCliProfile(args)
  // Only plugin commands prepare the profile's installed packages. This is awaited before the
  // framework loads, and it gets the same environment that the framework reads afterwards.
  if (profileName && args[0] === 'plugin') {
    const profileDir = profileFolder(profileName, environment)
    keepInstalledLayout(profileDir, environment)
    await adoptInstalledPackages(profileDir, environment)
  }
  // Needed only when the framework lies inside the archive and a profile is selected. Arguments
  // such as "-V" select none, and outside the archive resolution is left to the framework.
  const release =
    profileName && isInsideArchive(FRAMEWORK_COMMAND)
      ? installProfilePackageResolver(desktopCliProfileManifestUrl(profileName, environment))
      : undefined
  // The command settles once a long-lived profile is ready, which goes on loading modules until the exit.
  if (release) process.once('exit', release)
  try {
    // Loaded this late because its modules may read the arguments and the environment as they
    // load, and need the resolver in place.
    const command = await load(pathToFileURL(FRAMEWORK_COMMAND).href)
    await command.runCli({ allowDesktopProfile: true })
  } catch (cause) {
    // Taken off the exit event first, so that the release below is not repeated when the process
    // ends.
    if (release) process.off('exit', release)
    release?.()
    throw cause
  }
}

/**
 * Collects the variable under any mix of upper and lower case. Several spellings with the same
 * value are accepted, differing ones throw, and undefined means that none was set.
 */
function takeDefaultProfile(environment: NodeJS.ProcessEnv): string | undefined {
  let profileName: string | undefined
  for (const [key, value] of Object.entries(environment)) {
    if (key.toUpperCase() !== DEFAULT_PROFILE_VARIABLE) continue
    // Only null and undefined are replaced here, so an empty first value stays and fails the name
    // check later.
    profileName ??= value
    if (value !== profileName) throw new Error('tovu-desktop: conflicting default profile environment values')
    delete environment[key]
  }
  return profileName
}

// Importing the module, as the tests do, starts nothing. As a script, it turns any failure into
// one message and status 1.
if (isEntryScript(import.meta.filename)) {
  runDesktopTovuCli().catch((cause: unknown) => {
    process.stderr.write(`tovu-desktop: failed to start packaged tovu: ${errorDetail(cause)}\n`)
    process.exitCode = 1
  })
}
