/*
 * Gives the shape of a folder listing and adds the remote method that returns it to the
 * connection's types.
 */
import type {} from '@tarnel-ai/tovu-client-connection/wire'

export interface DirectoryListing {
  path: string
  /** Null at the top of a volume. */
  parent: string | null
  directories: { name: string; path: string }[]
}

declare module '@tarnel-ai/tovu-client-connection/wire' {
  interface RemoteMethods {
    'directories.list': { params: { path: string }; result: DirectoryListing }
  }
}
