/*
 * Holds the image row's English and Chinese texts and types their keys for the framework's locale
 * map.
 */
import type {} from '@tarnel-ai/tovu-client-ui-renderer/client'
import { pairedTexts } from '../../contracts/locale.ts'

export const DESKTOP_IMAGE_TOOL_LOCALE_NAMESPACE = 'desktop.image-tool'

export const imageToolTexts = pairedTexts({
  en: {
    title: 'Generated image',
    open: 'View original',
    close: 'Close preview',
    retry: 'Retry',
    loadFailed: 'The image failed to load',
    loading: 'Loading image…',
  },
  zh: {
    title: '生成的图片',
    open: '查看原图',
    close: '关闭预览',
    retry: '重新加载',
    loadFailed: '图片加载失败',
    loading: '正在加载图片…',
  },
})

/**
 * Derived from the English table, so a new text there extends the type by itself.
 */
export type DesktopImageToolLocaleKey = keyof typeof imageToolTexts.en

/**
 * The property name must repeat `DESKTOP_IMAGE_TOOL_LOCALE_NAMESPACE` literally.
 */
declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface LocaleMap {
    'desktop.image-tool': DesktopImageToolLocaleKey
  }
}
