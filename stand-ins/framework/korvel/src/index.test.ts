import { setImmediate as tick } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { Context, FiberState, Logger, Service } from './index.ts'

function loggedRoot(): { ctx: Context; lines: string[] } {
  const ctx = new Context()
  const lines: string[] = []
  ctx.logger.exporter({
    export: (message) => lines.push(`${message.type} ${message.name} ${Logger.format({}, message)}`),
  })
  return { ctx, lines }
}

test('holds a plugin back until its service has started, and stops it before the service goes', async () => {
  const ctx = new Context()
  const steps: string[] = []
  class Slow extends Service {
    constructor(own: Context) {
      super(own, 'slow')
      own.effect(() => () => steps.push('service stopped'))
    }
    override async onStart(): Promise<void> {
      await tick()
      steps.push('service started')
    }
  }
  const user = ctx.inject(['slow'], (child) => {
    steps.push('user started')
    child.effect(() => async () => {
      await tick()
      steps.push(`user stopped, service ${child.get('slow') ? 'present' : 'gone'}`)
    })
  })

  const service = ctx.plugin(Slow)
  await service
  await service.dispose()

  expect(steps).toEqual([
    'service started',
    'user started',
    'user stopped, service present',
    'service stopped',
  ])
  expect([ctx.get('slow'), user.state]).toEqual([undefined, FiberState.pending])
  await ctx.plugin(Slow)
  expect(user.state).toBe(FiberState.active)
})

test('undoes every effect once, newest first, even when one fails or the end is asked for twice', async () => {
  const { ctx, lines } = loggedRoot()
  const steps: string[] = []
  const first = ctx.effect(() => () => steps.push('first'))
  ctx.effect(() => () => Promise.reject(new Error('stuck')), 'the middle')
  ctx.plugin((child: Context) => child.effect(() => () => tick().then(() => steps.push('child'))))

  await Promise.race([ctx.fiber.dispose(), ctx.fiber.dispose()])
  await first()

  expect(steps).toEqual(['child', 'first'])
  expect(lines).toEqual([expect.stringMatching(/^error root failed to undo "the middle": Error: stuck/)])
  expect(() => ctx.plugin(() => steps.push('late'))).toThrow('has ended')
})

test('takes back what a failed plugin did, and refuses a second provider of a name', async () => {
  const { ctx } = loggedRoot()
  ctx.provide('taken', 1)
  const heard: unknown[] = []

  const fiber = ctx.plugin((child: Context) => {
    child.provide('half', 2)
    child.on('news', (value) => heard.push(value))
    child.provide('taken', 3)
  })

  await expect(Promise.resolve(fiber)).rejects.toThrow('service "taken" has already been registered')
  ctx.emit('news', 'unheard')
  expect([fiber.state, ctx.get('taken'), ctx.get('half'), heard]).toEqual([
    FiberState.failed,
    1,
    undefined,
    [],
  ])
})

test('ends a plugin that is disposed while it starts, without starting its dependents', async () => {
  const ctx = new Context()
  const steps: string[] = []
  ctx.inject(['late'], () => steps.push('dependent'))
  ctx.plugin(async (child: Context) => {
    await tick()
    child.provide('late', {})
    child.effect(() => () => steps.push('undone'))
  })

  await ctx.fiber.dispose()

  expect(steps).toEqual(['undone'])
})

test('logs a failing listener under its plugin and goes on; debug needs asking for', () => {
  const { ctx, lines } = loggedRoot()
  ctx.on('news', () => expect.unreachable())
  ctx.plugin({
    name: 'reader',
    apply: (child: Context) => child.on('news', (value) => child.logger.info('got %s', value, { more: 1 })),
  })

  ctx.emit('news', 'it')
  ctx.logger.debug('unwanted')

  expect(lines).toEqual([
    expect.stringContaining('a listener of news failed'),
    'info reader got it {"more":1}',
  ])
})
