/*
 * Shows a waiting page with the brand and a status line beside a spinner. The language and the
 * brand come from the address, read once as the module runs. The page keeps no state and hears no
 * events, so it looks the same until something outside replaces it.
 */
import { pairedTexts } from '../../contracts/locale.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { readShellPage, ShellBrand } from '../shared/shell-page.tsx'

const STATUS = pairedTexts({ en: 'Initializing...', zh: '正在初始化...' })

const { locale, product, logo } = readShellPage()

document.documentElement.lang = locale
mountNativePage(
  'tovu-transition: root element is missing',
  <>
    <DesktopFrame />
    <main className="tovuNativeContent flex h-full flex-col items-center justify-center pb-5 select-none">
      <ShellBrand logo={logo} heading={product} />
      <p
        role="status"
        aria-live="polite"
        className="mt-4 flex items-center gap-2 text-sm text-muted-foreground"
      >
        <span aria-hidden="true" className="tovuShellTransitionSpinner" />
        {STATUS[locale]}
      </p>
    </main>
  </>,
)
