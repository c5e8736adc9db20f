/** Accepts a version however recently it was published. Only ever on a command line, never in a file. */
export const PNPM_IGNORE_MINIMUM_RELEASE_AGE = '--config.minimumReleaseAge=0'

/** Native add-ons are built for the runtime inside the application, not for a Node on the machine. */
export const NATIVE_BUILD_RUNTIME = 'electron'
export const NATIVE_BUILD_HEADERS_URL = 'https://electronjs.org/headers'

/** Exactly once: pnpm reads a repeated option as a list, not as a number. */
export function withDesktopPnpmPolicy(argv: readonly string[]): string[] {
  return argv.includes(PNPM_IGNORE_MINIMUM_RELEASE_AGE)
    ? [...argv]
    : [PNPM_IGNORE_MINIMUM_RELEASE_AGE, ...argv]
}

/** The `plugin` command hands its arguments to the packaged `pnpm` command, which adds the policy itself. */
export function withoutForwardedDesktopPnpmPolicy(argv: readonly string[]): string[] {
  return argv.filter((argument) => argv[0] !== 'plugin' || argument !== PNPM_IGNORE_MINIMUM_RELEASE_AGE)
}
