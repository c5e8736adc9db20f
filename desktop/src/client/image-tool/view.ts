/*
 * Registers the generated-image row with the framework, along with its texts and styles, all tied
 * to the client context.
 */
import type {} from '@tarnel-ai/tovu-client-locale/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { GENERATED_IMAGE_TOOL_NAME } from '../../contracts/generated-image.ts'
import { installStylesOnce } from '../page/document.ts'
import { GeneratedImageRow } from './row.tsx'
import styles from './styles.scss'
import { DESKTOP_IMAGE_TOOL_LOCALE_NAMESPACE, imageToolTexts } from './texts.ts'

export function installDesktopImageToolStyles(): () => void {
  return installStylesOnce('image-tool', styles, 'tovu-desktop-image-tool-styles')
}

export function applyGeneratedImageToolView(ctx: ClientContext): void {
  // One namespace serves both registrations below: the texts are filed under it, and the slot
  // entry names it so that the row's `t` finds them.
  const locale = DESKTOP_IMAGE_TOOL_LOCALE_NAMESPACE
  ctx.effect(
    () => ctx.locale.register(locale, imageToolTexts),
    'tovu-plugin-desktop: generated-image row dictionaries',
  )
  // Passed by reference: the installer returns its own clean-up, which is what an effect expects.
  ctx.effect(installDesktopImageToolStyles, 'tovu-plugin-desktop: generated-image row styles')
  // No child slot: the framework's own image view declares it, and a second declarer fails the page's start.
  ctx.slots.inject('tool.call.toolview', () =>
    ctx.slots.register(
      { name: 'tool.call.toolview', key: GENERATED_IMAGE_TOOL_NAME, locale },
      GeneratedImageRow,
    ),
  )
}
