// Where the parts of a packaged application lie.
import { join } from 'node:path'
import { APPLICATION_ARCHIVE, UNPACKED_ARCHIVE } from '../../../src/base/application-archive.ts'
import { desktopError } from '../../../src/contracts/errors.ts'

/** The packager's architecture codes. */
export const ARCH = { ia32: 0, x64: 1, armv7l: 2, arm64: 3, universal: 4 } as const

/** One completed application directory. */
export interface PackagedRuntimeContext {
  readonly appOutDir: string
  /**
   * A code from `ARCH`. Since `ia32` is 0, presence has to be tested against `undefined` and not
   * by truthiness.
   */
  readonly arch?: number
  /**
   * The platform as Node names it, such as `darwin`, and not the configuration key `mac`.
   */
  readonly targetPlatform: string
  readonly packager: {
    /** The project whose `lib` was packaged. */
    readonly projectDir?: string
    /** Linux only, where the executable is not named after the product. */
    readonly executableName?: string
    readonly productFilename: string
  }
}

/**
 * Both lookups answer `undefined` for a stranger and do not throw, so callers can probe a value: 3
 * gives `arm64`, 9 gives `undefined`.
 */
export function archName(code: number | undefined): string | undefined {
  return Object.entries(ARCH).find(([, known]) => known === code)?.[0]
}

/**
 * Accepts `unknown` because map keys are passed in unchecked. The comparison is strict, so `'x64'`
 * gives 1 but the number 1 gives `undefined`.
 */
export function archCode(name: unknown): number | undefined {
  return Object.entries(ARCH).find(([known]) => known === name)?.[1]
}

export function resolvePackagedExecutablePath(context: PackagedRuntimeContext): string {
  return layoutOf(context).executable
}

export function resolvePackagedArchivePath(context: PackagedRuntimeContext): string {
  return join(layoutOf(context).resources, APPLICATION_ARCHIVE)
}

export function resolvePackagedUnpackedRoot(context: PackagedRuntimeContext): string {
  return join(layoutOf(context).resources, UNPACKED_ARCHIVE)
}

/**
 * The three resolvers share this one table, so executable, archive and unpacked root cannot
 * disagree about a platform. On macOS everything sits inside the bundle's `Contents`.
 */
function layoutOf({ appOutDir, targetPlatform, packager }: PackagedRuntimeContext) {
  // Only the Linux branch reads `executableName`; a context that leaves it out gets the product's
  // name there.
  const { productFilename, executableName = productFilename } = packager
  const resources = join(appOutDir, 'resources')
  switch (targetPlatform) {
    case 'darwin': {
      const contents = join(appOutDir, `${productFilename}.app`, 'Contents')
      return { executable: join(contents, 'MacOS', productFilename), resources: join(contents, 'Resources') }
    }
    case 'win32':
      return { executable: join(appOutDir, `${productFilename}.exe`), resources }
    case 'linux':
      return { executable: join(appOutDir, executableName), resources }
    default:
      throw desktopError(`unsupported packaged runtime platform ${JSON.stringify(targetPlatform)}`)
  }
}
