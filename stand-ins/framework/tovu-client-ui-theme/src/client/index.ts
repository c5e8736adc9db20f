/*
 * Works out whether the page should be light or dark and offers the result as the `theme` service.
 * The stored preference and the system's colour scheme both feed `follow`, which replaces the
 * current snapshot and emits `theme/change` when the scheme differs.
 */
import type {} from '@tarnel-ai/tovu-client-ui-settings/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { type ColorScheme, designTokens } from './palette.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    theme: { getTheme(): ThemeSnapshot }
  }
  interface ClientEvents {
    'theme/change': [theme: ThemeSnapshot]
  }
}

export interface ThemeSnapshot {
  active: { colorScheme: ColorScheme; tokens: Readonly<Record<string, string>> }
}

export const inject = ['settingsScope']

/** Only decides the theme. Putting it on the page is left to whoever owns the layout. */
export function apply(ctx: ClientContext): void {
  const settings = ctx.settingsScope.bind<{ preference?: string }>('ui-theme')
  const systemIsDark = matchMedia('(prefers-color-scheme: dark)')
  const wanted = (): ThemeSnapshot => {
    const preference = settings.getSnapshot().value?.preference
    // Anything but `light` or `dark`, a missing preference included, follows the system: `system`
    // on a dark system gives dark, while `light` there stays light.
    const isDark = preference === 'dark' || (preference !== 'light' && systemIsDark.matches)
    const colorScheme = isDark ? 'dark' : 'light'
    return { active: { colorScheme, tokens: designTokens(colorScheme) } }
  }
  let theme = wanted()
  const follow = () => {
    const next = wanted()
    // Compares schemes because `wanted` builds a new object each time. Settings listeners also run
    // for changes in other namespaces, which must not emit an event.
    if (next.active.colorScheme === theme.active.colorScheme) return
    theme = next
    ctx.emit('theme/change', theme)
  }
  ctx.effect(() => settings.subscribe(follow))
  ctx.effect(() => {
    systemIsDark.addEventListener('change', follow)
    return () => systemIsDark.removeEventListener('change', follow)
  })
  ctx.provide('theme', { getTheme: () => theme })
}
