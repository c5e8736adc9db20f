/** Accepts a version however recently it was published. Only ever on a command line, never in a file. */
export const PNPM_IGNORE_MINIMUM_RELEASE_AGE = '--config.minimumReleaseAge=0'

/**
 * What every run of the packaged package manager carries, in this order. Without the first, an install that is
 * complete counts as failed when it skipped a script that nobody has approved.
 */
export const PNPM_POLICY: readonly string[] = [
  '--config.strictDepBuilds=false',
  PNPM_IGNORE_MINIMUM_RELEASE_AGE,
]

/** They would win over the profile's own workspace file, which alone decides how its packages are laid out. */
export const PROFILE_LAYOUT_VARIABLES: readonly string[] = [
  'PNPM_CONFIG_NODE_LINKER',
  'PNPM_CONFIG_AUTO_INSTALL_PEERS',
  'PNPM_CONFIG_LOCKFILE',
]

/** A manifest may name another pnpm, as Corepack writes it there. Otherwise ours would download and run that one. */
export const PACKAGED_PNPM_ONLY = { pnpm_config_pm_on_fail: 'ignore' }

/** Native add-ons are built for the runtime inside the application, not for a Node on the machine. */
export const NATIVE_BUILD_RUNTIME = 'electron'
export const NATIVE_BUILD_HEADERS_URL = 'https://electronjs.org/headers'

/** Each exactly once: pnpm reads a repeated option as a list, not as its value. */
export function withDesktopPnpmPolicy(argv: readonly string[]): string[] {
  return [...PNPM_POLICY.filter((option) => !argv.includes(option)), ...argv]
}

/** The `plugin` command hands its arguments to the packaged `pnpm` command, which adds the policy itself. */
export function withoutForwardedDesktopPnpmPolicy(argv: readonly string[]): string[] {
  return argv.filter((argument) => argv[0] !== 'plugin' || !PNPM_POLICY.includes(argument))
}
