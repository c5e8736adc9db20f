/*
 * Mirrors a theme snapshot onto the document: colour scheme, dark marker, design tokens and the
 * `theme-color` meta element. `apply` may run any number of times, and `dispose` takes everything
 * back.
 */
import type { ThemeSnapshot } from '@tarnel-ai/tovu-client-ui-theme/client'

export const DARK_THEME_ATTRIBUTE = 'data-tn-dark-theme'

/** Puts the framework's theme on the document, which is the job of whoever owns the layout. */
export class DesktopThemePresenter {
  private readonly meta = Object.assign(document.createElement('meta'), { name: 'theme-color' })
  private tokenNames: string[] = []

  apply({ active: { colorScheme, tokens } }: ThemeSnapshot): void {
    const { body, documentElement, head } = document
    documentElement.style.colorScheme = colorScheme
    body.toggleAttribute(DARK_THEME_ATTRIBUTE, colorScheme === 'dark')
    this.replaceTokens(tokens)
    // Must follow the marker and the tokens, as the computed background can depend on both.
    this.meta.content = getComputedStyle(body).backgroundColor
    if (!this.meta.isConnected) head.append(this.meta)
  }

  dispose(): void {
    document.documentElement.style.removeProperty('color-scheme')
    document.body.removeAttribute(DARK_THEME_ATTRIBUTE)
    this.replaceTokens({})
    this.meta.remove()
  }

  private replaceTokens(tokens: Readonly<Record<string, string>>): void {
    const { style } = document.body
    // Old names go first, or a token absent from the new theme would linger.
    for (const name of this.tokenNames) style.removeProperty(name)
    for (const [name, value] of Object.entries(tokens)) style.setProperty(name, value)
    this.tokenNames = Object.keys(tokens)
  }
}
