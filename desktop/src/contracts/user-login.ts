// What the sign-in page and the window that shows it agree on.
import { type DesktopLocale, pairedTexts } from './locale.ts'

/** Its addresses are never loaded: the window cancels the navigation and reads them. */
export const USER_LOGIN_SCHEME = 'tovu-user-login:'
export const MAX_CREDENTIAL_BYTES = 1024

export const USER_LOGIN_EVENTS = {
  progress: 'tovu-user-login-progress',
  /** Its detail is the message to show. */
  error: 'tovu-user-login-error',
} as const

export interface DesktopLoginCredentials {
  readonly username: string
  readonly password: string
}

export function userLoginActionUrl({ username, password }: DesktopLoginCredentials): string {
  return `${USER_LOGIN_SCHEME}//submit?${new URLSearchParams({ username, password })}`
}

const COPY = pairedTexts({
  en: {
    heading: 'Sign in',
    description: 'Sign in with your account to continue.',
    usernameLabel: 'Account',
    usernamePlaceholder: 'Account name',
    passwordLabel: 'Password',
    passwordPlaceholder: 'Password',
    submit: 'Sign in',
    submitting: 'Signing in…',
    empty: 'Enter your account and password.',
    failed: 'Incorrect account or password. Please try again.',
  },
  zh: {
    heading: '登录',
    description: '请使用您的账号登录后继续。',
    usernameLabel: '账号',
    usernamePlaceholder: '账号',
    passwordLabel: '密码',
    passwordPlaceholder: '密码',
    submit: '登录',
    submitting: '正在登录…',
    empty: '请输入账号和密码。',
    failed: '账号或密码有误，请重试。',
  },
})

export type DesktopLoginWindowCopy = Readonly<typeof COPY.en>

export function desktopLoginWindowCopy(locale: DesktopLocale): DesktopLoginWindowCopy {
  return COPY[locale]
}
