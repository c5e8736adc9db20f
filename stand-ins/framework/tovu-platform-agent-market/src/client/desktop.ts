/*
 * Types the three window services that the market client calls: a rail for entries, a user
 * provider and a chat launcher. It holds declarations only.
 */
import type { ReactNode } from 'react'
import type { AccountState, User } from './account.ts'

/** What the market uses of a desktop window. An ordinary browser has none of it. */
export interface DesktopServices {
  desktopRail: {
    registerEntry(entry: {
      id: string
      icon: string
      label: string
      order?: number
      position?: 'top' | 'bottom'
      render(): ReactNode
    }): () => void
  }
  desktopUser: {
    setProvider(provider: {
      getState(): AccountState['state']
      getUser(): User | null
      subscribe(listener: () => void): () => void
      signOut(): void
      renderLogin(): ReactNode
      renderPanel(): ReactNode
    }): () => void
  }
  desktopChatLaunch: {
    launch(request: {
      /**
       * A failed launch can come back as a value with its own `kind`, which a caller that merely
       * awaits the promise would miss.
       */
      preset?: string
      draft?: string
    }): Promise<{ kind: 'launched' } | { kind: 'failed'; reason: string }>
  }
}
