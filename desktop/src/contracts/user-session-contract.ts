export { DESKTOP_USER_SESSION_PATH } from './routes.ts'

/** The page's report that someone has signed in or out. */
export interface DesktopUserSessionRequest {
  readonly userKey: string
  readonly userName: string
  readonly displayName?: string
  readonly signedIn: boolean
  readonly token?: string
}

export interface DesktopUserSessionResponse {
  /** Whether the remembered identity now agrees with the report. */
  readonly recorded: boolean
  /** Whether the running generation is about to be replaced. */
  readonly relaunchRequired: boolean
  readonly message?: string
}
