/*
 * Provides the page's language and the text lookups that follow it. The language comes from the
 * saved preference, or else from the browser, and is worked out again when the settings change. A
 * bound lookup reads the tables and the language at each call, so neither has to be ready when it
 * is bound.
 */
import {
  createStore,
  type LocaleMap,
  type LocaleNamespace,
  type Observable,
  type Translate,
} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type {} from '@tarnel-ai/tovu-client-ui-settings/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    locale: LocaleService
  }
}

export type Language = 'zh' | 'en'

type Tables<Key extends string> = Record<Language, Readonly<Record<Key, string>>>

export interface LocaleService {
  language: Observable<Language>
  register<Namespace extends LocaleNamespace>(
    namespace: Namespace,
    tables: Tables<LocaleMap[Namespace]>,
  ): () => void
  /** The lookup follows the language, and may be bound before its tables are registered. */
  bind<Namespace extends LocaleNamespace>(namespace: Namespace): Translate<Namespace>
}

export const inject = ['settingsScope']

export function apply(ctx: ClientContext): void {
  const settings = ctx.settingsScope.bind<{ preference?: string }>('locale')
  const language = createStore<Language>('en')
  const follow = () => {
    const wanted = settings.getSnapshot().value?.preference ?? navigator.language
    // 'zh-TW' gives 'zh', and a language without tables, such as 'fr', gives 'en'.
    language.set(wanted.toLowerCase().startsWith('zh') ? 'zh' : 'en')
    document.documentElement.lang = language.getSnapshot() === 'zh' ? 'zh-CN' : 'en'
  }
  // Runs before the service is provided, so that nobody reads the initial 'en' as the user's
  // choice.
  follow()
  ctx.effect(() => settings.subscribe(follow))

  const texts = new Map<string, Tables<string>>()
  ctx.provide('locale', {
    language,
    register(namespace, tables) {
      texts.set(namespace, tables)
      return () => void texts.delete(namespace)
    },
    // A missing namespace or key shows the key itself.
    bind: (namespace) => (key) => texts.get(namespace)?.[language.getSnapshot()][key] ?? key,
  })
}
