// Lets a plugin jump from its own surface to a blank chat, with a preset and a draft if it likes.
import type {} from '@tarnel-ai/tovu-api-remotes/client'
import type {} from '@tarnel-ai/tovu-client-ui-conversation/client'
import type {} from '@tarnel-ai/tovu-client-ui-layout/client'
import type { ClientContext } from '@tarnel-ai/tovu-web-frontend/types'
import { errorMessage } from '../contracts/errors.ts'
import { provideService } from './page/service.ts'
import type { Observable } from './page/store.ts'
import { closeDesktopRail } from './rail/store.ts'

/**
 * Adds the service to the framework's typed service list, so that its name and shape are checked
 * wherever it is provided or looked up.
 */
declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    desktopChatLaunch: DesktopChatLaunchService
  }
}

/**
 * A missing `preset` or `draft` skips that step, but an empty draft is written and so clears the
 * composer. A `timeoutMs` that is missing or not finite means the default.
 */
export interface DesktopChatLaunchRequest {
  readonly preset?: string
  readonly draft?: string
  readonly timeoutMs?: number
}

export type DesktopChatLaunchResult =
  | { readonly kind: 'launched'; readonly sessionId: string }
  | { readonly kind: 'failed'; readonly reason: string }

export interface DesktopChatLaunchService {
  /** Never rejects: a failure is a result with a reason to show. */
  launch(request: DesktopChatLaunchRequest): Promise<DesktopChatLaunchResult>
}

/**
 * `current` may name a session that `byId` does not hold; such a session does not count as blank.
 */
export interface ChatLaunchSessions {
  byId: Readonly<Record<string, { blank: boolean; projectionValues?: { agentPreset?: unknown } } | undefined>>
  current: string | undefined
}

export interface ChatLaunchDeps {
  list: Observable<ChatLaunchSessions>
  /** Leaves the panel that another plugin may have put in the conversation's place. */
  showConversation(): void
  /**
   * The return value is not used, except that a rejected promise ends the wait early. Success is
   * seen only in the session list.
   */
  startSession(): unknown
  selectPreset(
    sessionId: string,
    preset: string,
  ): Promise<{ ok: true } | { ok: false; error: { message: string } }>
  /** False while the session's composer does not exist yet. */
  writeDraft(sessionId: string): boolean
}

const DEFAULT_TIMEOUT_MS = 10_000
const POLL_INTERVAL_MS = 100
const NO_SESSION = '未能创建新会话（请确认已选择工作区）'

/** Whether the condition came to hold in time. It is probed at once, at each list change and by a poll. */
function waitUntil({ list }: ChatLaunchDeps, deadline: number, condition: () => boolean): Promise<boolean> {
  let poll: ReturnType<typeof setInterval> | undefined
  let unsubscribe: (() => void) | undefined
  // The timer and the subscription are released a little after the promise resolves. Until then
  // this flag keeps the condition from running again, which matters because a condition may have
  // effects, such as writing the draft.
  let settled = false
  return new Promise<boolean>((resolve) => {
    const settle = (held: boolean) => {
      settled = true
      resolve(held)
    }
    const probe = (mayExpire: boolean) => {
      if (settled) return
      try {
        // The condition comes before the deadline, so even a budget of 0 gets one real attempt.
        if (condition()) settle(true)
        else if (mayExpire && Date.now() >= deadline) settle(false)
      } catch {
        // A condition that throws ends the wait like an expired one; the caller supplies the
        // reason.
        settle(false)
      }
    }
    // The poll notices what changes without a list change, such as a composer that has appeared.
    // List changes never expire the wait, so a timeout can be noticed up to one interval late.
    poll = setInterval(probe, POLL_INTERVAL_MS, true)
    unsubscribe = list.subscribe(() => probe(false))
    probe(true)
  }).finally(() => {
    clearInterval(poll)
    unsubscribe?.()
  })
}

function blankSession({ byId, current }: ChatLaunchSessions): string | undefined {
  return current && byId[current]?.blank ? current : undefined
}

/**
 * Reuses the current session if it is blank, and otherwise starts one and waits until the list
 * shows it as current.
 */
async function reachBlankSession(deps: ChatLaunchDeps, deadline: number): Promise<string> {
  const before = deps.list.getSnapshot()
  if (!blankSession(before)) {
    let refusal: Error | undefined
    // `Promise.resolve` also accepts a plain return value. A rejection is only noted here; the
    // next probe throws it, so the wait ends within about 100 ms instead of at the deadline.
    Promise.resolve(deps.startSession()).catch(() => {
      refusal = new Error(NO_SESSION)
    })
    const arrived = await waitUntil(deps, deadline, () => {
      if (refusal) throw refusal
      const blank = blankSession(deps.list.getSnapshot())
      // The session that was current before the start does not count, even if it turns blank
      // meanwhile.
      return blank !== undefined && blank !== before.current
    })
    if (!arrived) throw new Error(NO_SESSION)
  }
  // Read afresh, because `before` dates from ahead of the wait.
  const { current } = deps.list.getSnapshot()
  if (!current) throw new Error(NO_SESSION)
  return current
}

async function applyPreset(
  deps: ChatLaunchDeps,
  sessionId: string,
  preset: string,
  budget: number,
): Promise<void> {
  if (deps.list.getSnapshot().byId[sessionId]?.projectionValues?.agentPreset === preset) return
  let timer: ReturnType<typeof setTimeout> | undefined
  // Losing the race does not cancel the selection, it only stops the launch from waiting for it.
  // The timer is cleared either way, so a quick answer leaves none pending.
  const answer = await Promise.race([
    deps.selectPreset(sessionId, preset),
    new Promise<never>((_, reject) => {
      timer = setTimeout(reject, budget, new Error(`预设选择超时（${budget}ms）`))
    }),
  ]).finally(() => clearTimeout(timer))
  if (!answer.ok) throw new Error(`预设选择被拒绝：${answer.error.message}`)
}

export function chatLaunchService(deps: ChatLaunchDeps): DesktopChatLaunchService {
  return {
    async launch(request) {
      try {
        const { preset, draft, timeoutMs = DEFAULT_TIMEOUT_MS } = request
        // `Infinity` and `NaN` must not get through: a deadline made from them would never pass,
        // and `setTimeout` would treat them as almost no delay.
        const budget = Number.isFinite(timeoutMs) ? timeoutMs : DEFAULT_TIMEOUT_MS
        // The waits for the session and the draft share this deadline: if the session takes 4 s of
        // 10, at most 6 remain for the draft. The preset gets the full budget on its own timer,
        // though its time also counts against the draft.
        const deadline = Date.now() + budget
        closeDesktopRail()
        deps.showConversation()
        const sessionId = await reachBlankSession(deps, deadline)
        if (preset !== undefined) await applyPreset(deps, sessionId, preset, budget)
        // The write is itself the condition: it is tried until the composer exists, and the first
        // success ends the wait.
        if (draft !== undefined && !(await waitUntil(deps, deadline, () => deps.writeDraft(sessionId))))
          throw new Error('输入框未能就绪，请重试')
        return { kind: 'launched', sessionId }
      } catch (cause) {
        return { kind: 'failed', reason: errorMessage(cause) }
      }
    },
  }
}

/** Services are looked up at each use: the workspace and the conversation load after this plugin. */
function frameworkDeps(ctx: ClientContext, request: DesktopChatLaunchRequest): ChatLaunchDeps {
  // Thrown outside a wait, this message becomes the launch's reason; thrown inside one, it counts
  // as a condition that failed.
  function required<Name extends 'sessions' | 'uiWorkspace'>(name: Name) {
    const service = ctx.get(name)
    if (!service) throw new Error(`chat launch: ${name} service unavailable`)
    return service
  }
  return {
    list: {
      getSnapshot: () => required('sessions').list.getSnapshot(),
      // Without the service there is nothing to unsubscribe from, and the poll alone drives the
      // wait.
      subscribe: (listener) => ctx.get('sessions')?.list.subscribe(listener) ?? (() => {}),
    },
    showConversation: () => ctx.get('layout')?.selectPanel(null),
    startSession: () => required('uiWorkspace').startSession(),
    selectPreset: (sessionId, preset) => ctx.remote.agentPresets.select(sessionId, preset),
    writeDraft(sessionId) {
      const sessions = ctx.get('sessions')
      const conversation = ctx.get('conversation')
      const scope = sessions?.scope(sessionId)
      // False asks the caller to try again later, so a service, scope or binding that is still
      // absent is no error here.
      if (!conversation || !scope || !sessions?.binding(sessionId)) return false
      conversation.input(scope).setDraft(request.draft ?? '')
      return true
    },
  }
}

export function provideDesktopChatLaunch(ctx: ClientContext): () => void {
  return provideService(ctx, 'desktopChatLaunch', {
    // The dependencies are built anew for each launch, because `writeDraft` holds the draft of its
    // own request.
    launch: (request) => chatLaunchService(frameworkDeps(ctx, request)).launch(request),
  })
}
