/*
 * Runs the launch service against a small session list and recorded steps, under fake time. The
 * helper merges changed dependencies over working ones, so each case breaks a single step and
 * compares the result and the steps taken.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  type ChatLaunchDeps,
  type ChatLaunchSessions,
  chatLaunchService,
  type DesktopChatLaunchRequest,
} from './chat-launch.ts'
import { createStore } from './page/store.ts'

/**
 * Only `fresh` is blank, and it already has the `standard` preset, so asking for that one needs no
 * selection.
 */
const byId = { used: { blank: false }, fresh: { blank: true, projectionValues: { agentPreset: 'standard' } } }
const never = () => new Promise<never>(() => {})

async function launch(
  current: string,
  request: DesktopChatLaunchRequest,
  changes: Partial<ChatLaunchDeps> = {},
) {
  const list = createStore<ChatLaunchSessions>({ byId, current })
  // The composer appears after 160 ms, later than the new session at 30 ms, so the first attempts
  // to write a draft fail and the poll has to repeat them.
  const composerAt = Date.now() + 160
  const steps: string[] = []
  const launching = chatLaunchService({
    list,
    showConversation() {},
    startSession() {
      steps.push('start')
      setTimeout(() => list.set({ byId, current: 'fresh' }), 30)
    },
    async selectPreset(id, preset) {
      steps.push(`${preset} in ${id}`)
      return { ok: true }
    },
    // `push` returns the new length, so a recorded draft also answers true; before the composer
    // exists nothing is recorded.
    writeDraft: (id) => Date.now() >= composerAt && steps.push(`draft in ${id}`) > 0,
    ...changes,
  }).launch(request)
  // This also fails when a poll outlives its launch.
  await vi.runAllTimersAsync()
  return { result: await launching, steps }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

// An empty draft is still written, while a missing one is skipped. A budget of 0 succeeds where
// nothing has to be waited for.
test.each([
  ['used', { preset: 'builder', draft: '' }, ['start', 'builder in fresh', 'draft in fresh']],
  ['fresh', { preset: 'standard', draft: 'x' }, ['draft in fresh']],
  ['fresh', { timeoutMs: 0 }, []],
])('from the %s session, %j takes only the steps it needs', async (current, request, steps) => {
  expect(await launch(current, request)).toEqual({ result: { kind: 'launched', sessionId: 'fresh' }, steps })
})

const NO_SESSION = '未能创建新会话（请确认已选择工作区）'

test.each<[Partial<ChatLaunchDeps>, string]>([
  [{ startSession: never }, NO_SESSION],
  [{ startSession: () => Promise.reject(new Error('no workspace')) }, NO_SESSION],
  [{ selectPreset: never }, '预设选择超时（10000ms）'],
  [
    { selectPreset: async () => ({ ok: false, error: { message: 'not found' } }) },
    '预设选择被拒绝：not found',
  ],
  [{ selectPreset: () => Promise.reject('offline') }, 'offline'],
  [{ writeDraft: () => false }, '输入框未能就绪，请重试'],
])(
  'a failing step ends the launch with its reason, even on an endless budget (%#)',
  async (changes, reason) => {
    const { result, steps } = await launch(
      'used',
      { preset: 'builder', draft: 'x', timeoutMs: Infinity },
      changes,
    )
    // The endless budget is replaced by the default, as the 10000 ms in the preset's timeout
    // message shows.
    expect(result).toEqual({ kind: 'failed', reason })
    expect(steps).not.toContain('draft in fresh')
  },
)
