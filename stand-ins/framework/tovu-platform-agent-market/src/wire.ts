import type {} from '@tarnel-ai/tovu-client-connection/wire'

declare module '@tarnel-ai/tovu-client-connection/wire' {
  interface RemoteMethods {
    /** Gives the ERP's token for the account, and keeps nothing. */
    'market.signIn': { params: { username: string; password: string }; result: string }
    'market.token': { params: object; result: string | undefined }
    /** Keeps the token for later starts; without one, forgets it. */
    'market.keepToken': { params: { token?: string }; result: unknown }
  }
}
