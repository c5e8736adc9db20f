import { createRequire } from 'node:module'
import { win32 } from 'node:path'

export interface WindowsVolumeInfo {
  /** Ends in a separator. */
  readonly root: string
  /** In upper case. */
  readonly fileSystem: string
  /** As `GetDriveTypeW` answers. */
  readonly driveType: number
}

export type WindowsVolumeQuery = (path: string) => WindowsVolumeInfo

const NAME_BUFFER_CHARACTERS = 260

let defaultQuery: WindowsVolumeQuery | undefined

/** Asks the Windows kernel. A failure to load it is passed on, and the next call tries again. */
export function windowsVolumeQuery(): WindowsVolumeQuery {
  defaultQuery ??= bindKernel()
  return defaultQuery
}

/** The drive or share that holds the path, whether or not the path exists yet. */
export function windowsVolumeRoot(path: string): string {
  const { root } = win32.parse(win32.resolve(path))
  return /[\\/]$/.test(root) ? root : `${root}\\`
}

function bindKernel(): WindowsVolumeQuery {
  const koffi: typeof import('koffi') = createRequire(import.meta.url)('koffi')
  const kernel = koffi.load('kernel32.dll')
  const getDriveType = kernel.func('uint32_t __stdcall GetDriveTypeW(str16 root)')
  const getVolumeInformation = kernel.func(`int __stdcall GetVolumeInformationW(
    str16 root, void *volumeName, uint32_t volumeNameSize,
    _Out_ uint32_t *serialNumber, _Out_ uint32_t *maxComponentLength, _Out_ uint32_t *flags,
    void *fileSystemName, uint32_t fileSystemNameSize)`)

  return (path) => {
    const root = windowsVolumeRoot(path)
    const size = NAME_BUFFER_CHARACTERS
    const [volumeName, fileSystemName] = [Buffer.alloc(size * 2), Buffer.alloc(size * 2)]
    if (getVolumeInformation(root, volumeName, size, [0], [0], [0], fileSystemName, size) === 0)
      throw new Error(`GetVolumeInformationW failed for ${root}`)
    const [fileSystem = ''] = fileSystemName.toString('utf16le').split('\0', 1)
    return { root, fileSystem: fileSystem.trim().toUpperCase(), driveType: getDriveType(root) }
  }
}
