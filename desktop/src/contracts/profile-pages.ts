// What the two profile windows share with their pages.
import { type DesktopLocale, pairedTexts } from './locale.ts'
import type { DesktopStartupRecoveryProfile, RecoveryNotice } from './recovery.ts'

export const PROFILE_CREATE_SCHEME = 'tovu-profile-create:'
export const PROFILE_CREATE_ERROR_EVENT = 'tovu-profile-create-error'

export type ProfileCreateAction =
  | { readonly action: 'cancel' }
  | { readonly action: 'submit'; readonly name: string }

export const PROFILE_SELECTOR_SCHEME = 'tovu-profile-selector:'
export const MAX_PROFILE_SELECTOR_STATE_LENGTH = 256_000

/**
 * Only `switch` carries a name, so code must narrow on `action` before it reads one. A new action
 * that needs a name belongs in the second member.
 */
export type DesktopProfileSelectionAction =
  | { readonly action: 'cancel' | 'create' | 'restart' }
  | { readonly action: 'switch'; readonly name: string }

export interface DesktopProfileSelectionState {
  readonly locale: DesktopLocale
  readonly profiles: readonly DesktopStartupRecoveryProfile[]
  readonly busy: boolean
  /** A profile was selected through this window. */
  readonly restartReady: boolean
  readonly notice?: RecoveryNotice
}

const CREATE_TEXTS = pairedTexts({
  en: {
    title: 'New Profile',
    heading: 'Create a Profile',
    description: 'Create a Desktop-compatible Profile and select it for the next start.',
    label: 'Profile name',
    placeholder: 'For example: work',
    submit: 'Create Profile',
    cancel: 'Cancel',
    empty: 'Enter a Profile name.',
    failed: 'The Profile could not be created. Check the name and try again.',
  },
  zh: {
    title: '新建 Profile',
    heading: '新建 Profile',
    description: '创建一个支持桌面端的 Profile，并设为下次启动时使用的 Profile。',
    label: 'Profile 名称',
    placeholder: '例如：work',
    submit: '创建 Profile',
    cancel: '取消',
    empty: '请输入 Profile 名称。',
    failed: '无法创建 Profile，请检查名称后重试。',
  },
})

export type DesktopProfileCreateCopy = Readonly<(typeof CREATE_TEXTS)[DesktopLocale]>

/**
 * Returns the shared table itself, not a copy, and Readonly binds only the compiler. A caller that
 * changes a text changes it for later callers too.
 */
export function desktopProfileCreateCopy(locale: DesktopLocale): DesktopProfileCreateCopy {
  return CREATE_TEXTS[locale]
}
