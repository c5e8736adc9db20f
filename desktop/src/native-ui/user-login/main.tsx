/*
 * Starts the login page: reads the language and the brand from the address and mounts the form in
 * the window's frame. The remembered account is read once, while the page is being built, and only
 * seeds the form's state.
 */
import { desktopLoginWindowCopy } from '../../contracts/user-login.ts'
import { DesktopFrame } from '../shared/frame.tsx'
import { mountNativePage } from '../shared/mount-page.tsx'
import { readShellPage } from '../shared/shell-page.tsx'
import { LoginForm } from './form.tsx'
import { recallAccount } from './remembered-account.ts'

const { locale, product, logo } = readShellPage()

document.documentElement.lang = locale
mountNativePage(
  'tovu-user-login: root element is missing',
  <>
    <DesktopFrame />
    <main className="tovuNativeContent flex h-full overflow-y-auto bg-muted px-5 pb-5 select-none">
      <LoginForm
        copy={desktopLoginWindowCopy(locale)}
        product={product}
        logo={logo}
        remembered={recallAccount()}
      />
    </main>
  </>,
)
