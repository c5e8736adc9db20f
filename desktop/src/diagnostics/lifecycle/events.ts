// The format of the start-up evidence. Every line passes the parser, on its way in as on its way out, and the
// parser admits no free text: that is why the file needs no masking.
import { join } from 'node:path'
import { isOneOf, isRecord } from '../../contracts/records.ts'
import { DESKTOP_STARTUP_STAGES, type DesktopStartupFailureStage } from '../../contracts/startup.ts'

/**
 * The parser accepts exactly this number. Once it is raised, lines written under the old one fail
 * the check and count as parse errors in the summary.
 */
export const DESKTOP_LIFECYCLE_SCHEMA_VERSION = 1
/** The file's path below the data folder, and its name in a diagnostic archive. */
export const DESKTOP_LIFECYCLE_EVIDENCE_ENTRY = 'lifecycle-events/startup.jsonl'
/**
 * The cap holds for the whole file, its first line included: 262,144 bytes. LifecycleEvidenceFile
 * drops old lines to stay within it.
 */
export const MAX_DESKTOP_LIFECYCLE_EVIDENCE_BYTES = 256 * 1024
/**
 * Counted in bytes with the closing newline, so 8,192 passes and 8,193 fails. Two such lines, the
 * first and the newest, still leave 245,760 bytes of room for the events between them.
 */
export const MAX_DESKTOP_LIFECYCLE_EVENT_BYTES = 8 * 1024
export const MAX_PLUGIN_IDS = 16
const MAX_PLUGIN_COUNT = 10_000
const MAX_TIME_MS = 86_400_000

const RENDERER_STATUSES = ['healthy', 'failed', 'timeout', 'cancelled'] as const
const FAILURE_REASONS = ['startup-failed', 'renderer-failed', 'renderer-timeout'] as const

export type DesktopLifecycleRendererStatus = (typeof RENDERER_STATUSES)[number]
export type DesktopLifecycleFailureReason = (typeof FAILURE_REASONS)[number]
export type DesktopLifecycleRendererFailureReason = Exclude<DesktopLifecycleFailureReason, 'startup-failed'>

export interface DesktopLifecycleDetails {
  readonly appVersion?: string
  readonly platform?: string
  readonly arch?: string
  readonly finalStage?: DesktopStartupFailureStage
  readonly rendererStatus?: DesktopLifecycleRendererStatus
  readonly failureReason?: DesktopLifecycleFailureReason
  readonly pluginCount?: number
  readonly pluginIds?: readonly string[]
}

type DetailKey = keyof DesktopLifecycleDetails

/** Each event with its details, in written order. */
const EVENT_DETAILS = {
  'startup.run.started': ['appVersion', 'platform', 'arch'],
  'startup.run.completed': ['finalStage', 'rendererStatus'],
  'startup.run.failed': ['finalStage', 'failureReason'],
  'startup.stage.started': [],
  'startup.stage.completed': [],
  'startup.stage.failed': [],
  'renderer.boot.started': [],
  'renderer.boot.completed': ['rendererStatus'],
  'renderer.boot.cancelled': ['rendererStatus'],
  'renderer.boot.failed': ['rendererStatus', 'failureReason', 'pluginCount', 'pluginIds'],
  'renderer.boot.timeout': ['rendererStatus', 'failureReason', 'pluginCount', 'pluginIds'],
} satisfies Record<string, DetailKey[]>

export type DesktopLifecycleEventName = keyof typeof EVENT_DETAILS

export interface DesktopLifecycleEvent {
  readonly schemaVersion: typeof DESKTOP_LIFECYCLE_SCHEMA_VERSION
  readonly timestamp: string
  /** Since the recorder was created. */
  readonly monotonicMs: number
  readonly durationMs?: number
  readonly runId: string
  readonly operationId: string
  readonly eventName: DesktopLifecycleEventName
  /** On the stage events only. */
  readonly stageId?: DesktopStartupFailureStage
  readonly details: DesktopLifecycleDetails
}

type Rule<T> = (value: unknown) => value is T

function matching(pattern: RegExp): Rule<string> {
  return (value): value is string => typeof value === 'string' && pattern.test(value)
}

function among<T>(choices: readonly T[]): Rule<T> {
  return (value) => isOneOf(choices, value)
}

/**
 * NaN fails the comparisons and Infinity exceeds the limit, so neither needs a test of its own.
 * Both ends of the range are included.
 */
function upTo(limit: number): Rule<number> {
  return (value): value is number => typeof value === 'number' && value >= 0 && value <= limit
}

function optional<T>(rule: Rule<T>): Rule<T | undefined> {
  return (value): value is T | undefined => value === undefined || rule(value)
}

export const isLifecycleId = matching(/^[A-Za-z0-9][\w.:-]{0,127}$/)
export const isPluginId = matching(/^(?:@[a-z0-9][a-z0-9._-]{0,63}\/)?[a-z0-9][a-z0-9._-]{0,127}$/)
const isOneLine = matching(/^[^\0\r\n]+$/)
const isTime = upTo(MAX_TIME_MS)
const isTimestamp = (value: unknown): value is string => isOneLine(value) && !Number.isNaN(Date.parse(value))
const isShortText = (value: unknown): value is string => isOneLine(value) && value.length <= 128
const isCount = (value: unknown): value is number => Number.isInteger(value) && upTo(MAX_PLUGIN_COUNT)(value)
const isShortList = (value: unknown): value is unknown[] =>
  Array.isArray(value) && value.length <= MAX_PLUGIN_IDS
/**
 * Object.hasOwn keeps inherited names such as `toString` from passing as events, which matters
 * because the name is then used to look up EVENT_DETAILS.
 */
const isEventName = (value: unknown): value is DesktopLifecycleEventName =>
  typeof value === 'string' && Object.hasOwn(EVENT_DETAILS, value)

/**
 * The error carries only the fixed message and not the refused value, so the recorder can log it
 * without repeating the input.
 */
function checked<T>(value: unknown, rule: Rule<T>, message: string): T {
  if (rule(value)) return value
  throw new Error(message)
}

const parseText = (value: unknown) => checked(value, isShortText, 'detail string is invalid')
const parseStage = (value: unknown) =>
  checked(value, among(DESKTOP_STARTUP_STAGES), 'startup stage is invalid')

/**
 * Only pluginCount and pluginIds may be absent; the other parsers throw on undefined, which makes
 * their details required wherever an event lists them.
 */
const DETAIL_PARSERS: { [Key in DetailKey]: (value: unknown) => DesktopLifecycleDetails[Key] } = {
  appVersion: parseText,
  platform: parseText,
  arch: parseText,
  finalStage: parseStage,
  rendererStatus: (value) => checked(value, among(RENDERER_STATUSES), 'renderer status is invalid'),
  failureReason: (value) => checked(value, among(FAILURE_REASONS), 'failure reason is invalid'),
  pluginCount: (value) => checked(value, optional(isCount), 'detail count is invalid'),
  // One bad id fails the whole event, so the recorder filters the names before they get here. An
  // absent list stays undefined and is dropped by parseDetails.
  pluginIds: (value) =>
    checked(value, optional(isShortList), 'plugin ids are invalid')?.map((id) =>
      checked(id, isPluginId, 'plugin id is invalid'),
    ),
}

export function desktopLifecycleEvidencePath(userDataDir: string): string {
  return join(userDataDir, DESKTOP_LIFECYCLE_EVIDENCE_ENTRY)
}

/** The event with its members in written order and nothing else, or a failure naming the first broken rule. */
export function parseDesktopLifecycleEvent(value: unknown): DesktopLifecycleEvent {
  const input = checked(value, isRecord, 'event must be an object')
  if (input.schemaVersion !== DESKTOP_LIFECYCLE_SCHEMA_VERSION)
    throw new Error('event schemaVersion is invalid')
  const timestamp = checked(input.timestamp, isTimestamp, 'event timestamp is invalid')
  const monotonicMs = checked(input.monotonicMs, isTime, 'event monotonicMs is invalid')
  const durationMs = checked(input.durationMs, optional(isTime), 'event durationMs is invalid')
  const runId = checked(input.runId, isLifecycleId, 'event runId is invalid')
  const operationId = checked(input.operationId, isLifecycleId, 'event operationId is invalid')
  // Must be known before stageId and details, since it decides what each of them may hold.
  const eventName = checked(input.eventName, isEventName, 'event name is invalid')
  const stageId = eventName.startsWith('startup.stage.') ? parseStage(input.stageId) : undefined
  // For other events stageId is undefined here, so a stage id sent with, say,
  // `renderer.boot.started` is refused. For a stage event parseStage has already thrown on a bad
  // id.
  if (input.stageId !== stageId) throw new Error('event stageId is invalid')
  // Built member by member, so unknown top-level members vanish instead of failing, and
  // JSON.stringify writes the members in this order. A duration of 0 is kept, because only
  // undefined leaves the member out.
  return {
    schemaVersion: DESKTOP_LIFECYCLE_SCHEMA_VERSION,
    timestamp,
    monotonicMs,
    ...(durationMs !== undefined && { durationMs }),
    runId,
    operationId,
    eventName,
    ...(stageId && { stageId }),
    details: parseDetails(input.details, EVENT_DETAILS[eventName]),
  }
}

function parseDetails(value: unknown, keys: readonly DetailKey[]): DesktopLifecycleDetails {
  const input = checked(value, isRecord, 'event details are invalid')
  // Stricter than the top level: a key this event does not list fails the parse, even if another
  // event allows it.
  if (!Object.keys(input).every(among(keys))) throw new Error('event detail key is invalid')
  // Goes by the listed keys, not the input's, which fixes the written order and makes a missing
  // required detail fail: `startup.run.failed` without `finalStage` throws.
  const entries = keys.map((key) => [key, DETAIL_PARSERS[key](input[key])])
  return Object.fromEntries(entries.filter(([, detail]) => detail !== undefined))
}
