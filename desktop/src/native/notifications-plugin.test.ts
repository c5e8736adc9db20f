/*
 * Runs the plugin in a real context beside the settings, jobs and sessions plugins, and collects
 * the titles of its notifications. `begin` and `end` append a turn's events to a session, so the
 * plugin learns of turns only through the session's events. Much of what is checked is silence:
 * the cases that must add no title.
 */
import { Context } from '@tarnel-ai/korvel'
import Jobs from '@tarnel-ai/tovu-jobs'
import Sessions, { type Session, type TurnEndReason } from '@tarnel-ai/tovu-session'
import SettingsFile from '@tarnel-ai/tovu-settings-file'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../testing/files.ts'
import type { DesktopNotification } from '../contracts/runtime.ts'
import * as plugin from '../notifications.ts'

async function startHost() {
  const ctx = new Context()
  onTestFinished(() => ctx.fiber.dispose())
  const titles: string[] = []
  // The test keeps this object and changes `locale` on it later, which works because the plugin
  // reads the language anew for each notification.
  const runtime = { locale: 'en', notifyAttention: ({ title }: DesktopNotification) => titles.push(title) }
  ctx.reflect.provide('desktopRuntime', runtime)
  await ctx.plugin(SettingsFile, { tovuHome: temporaryFolder() })
  await ctx.plugin(Jobs)
  await ctx.plugin(Sessions)
  await ctx.plugin(plugin)
  return { ctx, runtime, titles }
}

function begin(session: Session, source: 'user' | 'plugin' = 'user'): Session {
  session.append({ type: 'turn/start', data: { turn: 7 } })
  session.append({ type: 'user/message', data: { source: { kind: source }, content: [] } })
  return session
}

/**
 * The default turn is the 7 that `begin` opens; another number ends a turn that is not the open
 * one.
 */
function end(session: Session, kind: TurnEndReason['kind'] = 'completed', turn = 7): void {
  session.append({ type: 'turn/end', data: { turn, reason: { kind } } })
}

test('tells only of turns that the user began and nobody stopped', async () => {
  const { ctx, titles } = await startHost()
  end(begin(ctx.sessions.create(), 'plugin'))
  end(begin(ctx.sessions.create({ origin: 'subagent' })))
  for (const kind of ['aborted', 'blocked', 'interrupted'] as const) end(begin(ctx.sessions.create()), kind)
  const disposed = begin(ctx.sessions.create())
  // Disposal drops the open turn, so the end appended afterwards finds nothing to tell of.
  ctx.sessions.dispose(disposed.header.id)
  end(disposed)
  const session = begin(ctx.sessions.create())
  // Turn 8 does not match the open turn 7, which therefore stays open for the `end` below.
  end(session, 'completed', 8)
  expect(titles).toEqual([])

  end(session)
  // The first end has closed turn 7, so this repeated one adds no title.
  end(session)
  end(begin(session), 'max-tokens')
  expect(titles).toEqual(['User Turn Completed', 'User Turn Failed'])
})

test('follows the switches and the language as they change', async () => {
  const { ctx, runtime, titles } = await startHost()
  async function work(): Promise<string[]> {
    await ctx.jobs.start('completes', async () => {}).done
    await ctx.jobs.start('fails', () => Promise.reject(new Error('private'))).done
    // A killed job counts as neither completed nor failed and must give no title.
    const killed = ctx.jobs.start('killed', async () => {})
    killed.kill()
    await killed.done
    end(begin(ctx.sessions.create()))
    end(begin(ctx.sessions.create()), 'error')
    // Empties the list as it returns it, so that each round starts from nothing.
    return titles.splice(0)
  }
  expect(await work()).toEqual([
    'Background Job Completed',
    'Background Job Failed',
    'User Turn Completed',
    'User Turn Failed',
  ])

  runtime.locale = 'zh'
  // Only the two completion switches go off. The failure switches keep their default, which leaves
  // two titles, now in Chinese.
  await ctx.settings.update('tovu-desktop-notifications', {
    notifyOnJobCompletion: false,
    notifyOnTurnCompletion: false,
  })
  expect(await work()).toEqual(['后台任务失败', '用户回合失败'])
  await ctx.settings.update('tovu-desktop-notifications', { enabled: false })
  expect(await work()).toEqual([])
})
