// Runs in the Host: asks for the user's attention when work ends while the window is in the background.
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-jobs'
import type { Session, SessionEvent } from '@tarnel-ai/tovu-session'
import v from '@tarnel-ai/vettle'
import {
  DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE,
  type DesktopNotificationSettings,
  type DesktopNotificationSwitch,
} from '../contracts/notification-settings.ts'
import type {} from '../plugin-kit/services.ts'
import { type NotificationOutcome, notificationCopy } from './texts/notification-texts.ts'

export const name = 'desktop-notifications'
/**
 * Only the runtime is required of the plugin as a whole. Settings, jobs and sessions are each
 * injected on their own in `apply`.
 */
export const inject = ['desktopRuntime']

/**
 * Parsing an empty object yields every default, which `apply` uses while no settings are
 * registered.
 */
export const DesktopNotificationSettingsSchema = v.object({
  enabled: v.boolean().default(true),
  notifyOnTurnCompletion: v.boolean().default(true),
  notifyOnTurnFailure: v.boolean().default(true),
  notifyOnJobCompletion: v.boolean().default(true),
  notifyOnJobFailure: v.boolean().default(true),
})

const SWITCHES: Record<NotificationOutcome, DesktopNotificationSwitch> = {
  'turn-completed': 'notifyOnTurnCompletion',
  'turn-failed': 'notifyOnTurnFailure',
  'job-completed': 'notifyOnJobCompletion',
  'job-failed': 'notifyOnJobFailure',
}

// Work that somebody stopped is no news.
const JOB_OUTCOMES: Partial<Record<string, NotificationOutcome>> = {
  completed: 'job-completed',
  failed: 'job-failed',
}
/**
 * A kind that is not listed, such as `aborted`, gives undefined, which `notify` drops.
 */
const TURN_OUTCOMES: Partial<Record<string, NotificationOutcome>> = {
  completed: 'turn-completed',
  error: 'turn-failed',
  'max-tokens': 'turn-failed',
}

/**
 * The latest turn begun in a session. `userInitiated` starts false and, once true, stays so for
 * that turn.
 */
interface OpenTurn {
  readonly turn: number
  userInitiated: boolean
}

/**
 * The three parts below share `settings`: the first keeps it up to date, the others read it at
 * each event, so a change applies without a restart.
 */
export function apply(ctx: Context): void {
  const defaults: DesktopNotificationSettings = DesktopNotificationSettingsSchema({})
  let settings = defaults

  function notify(outcome: NotificationOutcome | undefined): void {
    // Both the main switch and the outcome's own must be on: `job-failed` needs `enabled` and
    // `notifyOnJobFailure`.
    if (!outcome || !settings.enabled || !settings[SWITCHES[outcome]]) return
    ctx.desktopRuntime.notifyAttention(notificationCopy[ctx.desktopRuntime.locale][outcome])
  }

  ctx.inject(['settings'], (child) => {
    child.effect(() => {
      const scope = child.settings.register(
        DESKTOP_NOTIFICATIONS_SETTINGS_NAMESPACE,
        DesktopNotificationSettingsSchema,
        { applies: 'live' },
      )
      settings = scope.get()
      const stop = scope.watch((value) => {
        settings = value
      })
      // Back to the defaults when the settings go away, rather than holding on to the last values
      // seen.
      return () => {
        stop()
        settings = defaults
      }
    }, 'tovu-plugin-desktop: native notification settings')
  })

  ctx.inject(['jobs'], (child) => {
    child.effect(
      () => child.jobs.onJobDone((job) => notify(JOB_OUTCOMES[job.status])),
      'tovu-plugin-desktop: background job attention',
    )
  })

  ctx.inject(['sessions'], (child) => {
    child.effect(() => {
      // Keyed by session id. A turn's end removes its entry, and so does disposal, without which a
      // session disposed in mid-turn would leave its entry behind.
      const openTurns = new Map<string, OpenTurn>()
      const stopEvents = child.on('session/event', (session, event) => {
        // While notifications are off, turns are not followed either. A turn that starts in that
        // time stays silent even if they are switched on before it ends.
        if (settings.enabled) notify(trackTurn(openTurns, session, event))
      })
      const stopDisposals = child.on('session/disposed', ({ header }) => openTurns.delete(header.id))
      return () => {
        stopEvents()
        stopDisposals()
      }
    }, 'tovu-plugin-desktop: direct user turn attention')
  })
}

/** Gives an outcome for the event that ends a turn in which the user wrote. */
function trackTurn(
  openTurns: Map<string, OpenTurn>,
  { header }: Session,
  event: SessionEvent,
): NotificationOutcome | undefined {
  if (header.origin === 'subagent') return undefined
  const open = openTurns.get(header.id)
  if (event.type === 'turn/start') {
    // Replaces a turn of this session whose end was never seen.
    openTurns.set(header.id, { turn: event.data.turn, userInitiated: false })
  } else if (open && event.type === 'user/message') {
    // `||=` keeps an earlier true: a plugin's message after the user's does not turn the turn into
    // the plugin's.
    open.userInitiated ||= event.data.source.kind === 'user'
  } else if (event.type === 'turn/end' && open?.turn === event.data.turn) {
    // Removed whoever began the turn, and before the outcome is looked up, so a second end event
    // for it finds nothing open.
    openTurns.delete(header.id)
    if (open.userInitiated) return TURN_OUTCOMES[event.data.reason.kind]
  }
  return undefined
}
