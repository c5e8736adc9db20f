/**
 * Holds the Chinese and English texts of the settings dialog. The Chinese table sets the keys: the
 * `settings` locale type is derived from it, and the English table must match it to compile.
 */
declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface LocaleMap {
    settings: keyof typeof zh
  }
}

export const zh = {
  title: '设置',
  close: '关闭',
  general: '通用',
  language: '语言',
  appearance: '外观',
  system: '跟随系统',
  light: '浅色',
  dark: '深色',
  transcript: '对话显示',
  normal: '标准',
  compact: '紧凑',
  saveFailed: '未能保存设置，请重试。',
}

export const en: typeof zh = {
  title: 'Settings',
  close: 'Close',
  general: 'General',
  language: 'Language',
  appearance: 'Appearance',
  system: 'System',
  light: 'Light',
  dark: 'Dark',
  transcript: 'Conversation view',
  normal: 'Normal',
  compact: 'Compact',
  saveFailed: 'The setting could not be saved. Please try again.',
}
