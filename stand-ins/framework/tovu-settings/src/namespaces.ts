import v from '@tarnel-ai/vettle'

/** These exist as soon as the service does, because rows read them without waiting for the Web client's. */
export const BUILT_IN_NAMESPACES = {
  'ui-theme': v.object({ preference: v.enum(['system', 'light', 'dark']).default('system') }),
  locale: v.object({ preference: v.string().optional() }),
  'ui-chat': v.object({ transcriptView: v.enum(['normal', 'compact']).default('compact') }),
  'ui-onboarding': v.object({ welcomeNoticeVersion: v.unknown() }),
}

export type BuiltInSettings = {
  [Name in keyof typeof BUILT_IN_NAMESPACES]: ReturnType<(typeof BUILT_IN_NAMESPACES)[Name]>
}
