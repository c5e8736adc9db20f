/*
 * Holds the title and body of the notification for four outcomes of turns and jobs, in English and
 * Chinese. A text is found by language first and by outcome second. The failure texts send the
 * reader to the application for details, under the name that belongs to their language.
 */
import { DESKTOP_PRODUCT_NAME, DESKTOP_PRODUCT_NAME_EN } from '../../base/identity.ts'
import { pairedTexts } from '../../contracts/locale.ts'
import type { DesktopNotification } from '../../contracts/runtime.ts'

/**
 * These strings are the keys of the table below, so a new outcome needs a text in both halves.
 */
export type NotificationOutcome = 'turn-completed' | 'turn-failed' | 'job-completed' | 'job-failed'

/** Fixed per outcome: a notification may be read by whoever walks past the screen. */
export const notificationCopy = pairedTexts<Record<NotificationOutcome, DesktopNotification>>({
  en: {
    'turn-completed': { title: 'User Turn Completed', body: 'A user-initiated turn has finished.' },
    'turn-failed': {
      title: 'User Turn Failed',
      body: `A user-initiated turn could not finish. Open ${DESKTOP_PRODUCT_NAME_EN} for details.`,
    },
    'job-completed': { title: 'Background Job Completed', body: 'A background job has finished.' },
    'job-failed': {
      title: 'Background Job Failed',
      body: `A background job could not finish. Open ${DESKTOP_PRODUCT_NAME_EN} for details.`,
    },
  },
  zh: {
    'turn-completed': { title: '用户回合已完成', body: '一个由你发起的回合已完成。' },
    'turn-failed': {
      title: '用户回合失败',
      body: `一个由你发起的回合未能完成，请打开 ${DESKTOP_PRODUCT_NAME} 查看详情。`,
    },
    'job-completed': { title: '后台任务已完成', body: '有一个后台任务已结束。' },
    'job-failed': {
      title: '后台任务失败',
      body: `一个后台任务未能完成，请打开 ${DESKTOP_PRODUCT_NAME} 查看详情。`,
    },
  },
})
