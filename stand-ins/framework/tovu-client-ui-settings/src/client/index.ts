import type {} from '@tarnel-ai/tovu-api-remotes/client'
import { createStore, type Observable } from '@tarnel-ai/tovu-client-ui-renderer/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    settingsScope: { bind<Value extends object>(namespace: string): SettingsScope<Value> }
  }
}

declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface SlotMap {
    /** The pages of the settings dialog, listed by their `label`. */
    'settings.section': object
    /** Controls in the dialog's header. */
    'settings.action': object
  }
}

export interface SettingsSnapshot<Value> {
  /** `unavailable` when no Host plugin has registered the namespace. */
  status: 'loading' | 'ready' | 'unavailable'
  writable: boolean
  value: Value | undefined
}

export interface SettingsScope<Value> extends Observable<SettingsSnapshot<Value>> {
  /** Resolves once the snapshot shows the change; rejects when the Host refuses it. */
  set<Key extends keyof Value & string>(key: Key, value: Value[Key]): Promise<void>
}

export const inject = ['connection']

export async function apply(ctx: ClientContext): Promise<void> {
  const { connection } = ctx
  const values = createStore<Record<string, unknown> | undefined>(undefined)
  const watch = connection.watch('settings.values', {}, values.set)
  ctx.effect(() => watch.stop)
  // The first paint should already have the user's language and theme.
  await watch.refresh()

  ctx.provide('settingsScope', {
    bind<Value extends object>(namespace: string): SettingsScope<Value> {
      let snapshot: SettingsSnapshot<Value> = { status: 'loading', writable: false, value: undefined }
      let source: object | undefined
      return {
        subscribe: values.subscribe,
        getSnapshot() {
          const all = values.getSnapshot()
          if (all === source) return snapshot
          source = all
          // The Host has checked the value against the schema of whoever owns the namespace.
          const value = all?.[namespace] as Value | undefined
          snapshot = { status: value ? 'ready' : 'unavailable', writable: value !== undefined, value }
          return snapshot
        },
        async set(key, value) {
          await connection.call('settings.set', { namespace, key, value })
          await watch.refresh()
        },
      }
    },
  })
}
