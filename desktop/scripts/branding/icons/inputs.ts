// What `generate-icons` starts from: the images on its command line, else those of the branding contract.
import { dirname, resolve } from 'node:path'
import { isRecord } from '../../../src/contracts/records.ts'
import { BRANDING_CONTRACT_PATH, contractText, readBrandingContract } from '../contract.ts'
import { DEFAULT_TRAY_COLOR } from './tray-mark.ts'

/**
 * The first two fields are absolute paths. A missing `traySvgPath` means that no new tray mark was
 * given.
 */
export interface IconInputs {
  readonly appIconPath: string
  readonly traySvgPath?: string
  readonly trayColor: string
}

/**
 * Its value is the argument right after it; the form with an equals sign is not recognised.
 */
const TRAY_OPTION = '--tray-svg'

const isOption = (argument: string) => argument.startsWith('--')

export function chooseIconInputs(args: readonly string[]): IconInputs {
  // The image is the first argument that is neither an option nor the value of `--tray-svg`, so
  // `--tray-svg mark.svg app.png` yields `app.png`. At index 0 the look back reads `args[-1]`,
  // which is undefined and excludes nothing.
  const image = args.find((argument, index) => !isOption(argument) && args[index - 1] !== TRAY_OPTION)
  if (!args.includes(TRAY_OPTION)) {
    return image === undefined
      ? contractInputs()
      : { appIconPath: resolve(image), trayColor: DEFAULT_TRAY_COLOR }
  }
  const traySvg = args[args.indexOf(TRAY_OPTION) + 1]
  // Catches an option at the end of the line, an empty value, and another option standing where
  // the path belongs.
  if (!traySvg || isOption(traySvg))
    throw new Error(`generate-icons: ${TRAY_OPTION} needs the path of a tray mark`)
  if (image === undefined)
    throw new Error(`generate-icons: ${TRAY_OPTION} needs an application image as well`)
  return { appIconPath: resolve(image), traySvgPath: resolve(traySvg), trayColor: DEFAULT_TRAY_COLOR }
}

function contractInputs(): IconInputs {
  const { icons } = readBrandingContract()
  const text = (key: string) => contractText(isRecord(icons) ? icons[key] : undefined)
  // Contract paths are relative to the contract's own folder, while those on the command line are
  // relative to the working directory.
  const path = (key: string) => (text(key) ? resolve(dirname(BRANDING_CONTRACT_PATH), text(key)) : undefined)
  const appIconPath = path('appIconSource')
  if (!appIconPath) {
    throw new Error(`generate-icons: contract missing icons.appIconSource (${BRANDING_CONTRACT_PATH})`)
  }
  const color = text('trayIconColor')
  // Exactly six hex digits count: `#7be2a2` passes, but `#abc` gives way to the default.
  const trayColor = /^#[\da-f]{6}$/i.test(color) ? color : DEFAULT_TRAY_COLOR
  return { appIconPath, traySvgPath: path('trayIconSource'), trayColor }
}
