/*
 * Checks over real HTTP that the gateway chooses between a tool call and text, and that injected
 * faults hit just the requests they name.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startModelGateway } from './model-gateway.ts'

async function start() {
  const gateway = await startModelGateway()
  // A test may have closed the gateway itself by then; close resolves all the same, as it ignores
  // what the server reports.
  onTestFinished(gateway.close)
  const ask = (content: string, tools: string[] = []) =>
    fetch(`${gateway.baseURL}/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${gateway.apiKey}` },
      body: JSON.stringify({
        model: gateway.model,
        messages: [{ role: 'user', content }],
        tools: tools.map((name) => ({ function: { name } })),
      }),
    }).then((response) => response.text())
  return { gateway, ask }
}

test('draws only when it is asked to and has the tool', async () => {
  const { ask } = await start()
  expect(await ask('画一只猫', ['generate_image'])).toContain('"name":"generate_image"')
  expect(await ask('Draw a cat')).not.toContain('tool_calls')
  expect(await ask('Hello', ['generate_image'])).not.toContain('tool_calls')
})

test('fails only the requests that a fault is meant for, and ends a hanging one when it closes', async () => {
  const { gateway, ask } = await start()
  // No request here has such a path, so this fault stays in the list and the search passes on to
  // the next.
  gateway.fail({ status: 500 }, { path: '/elsewhere' })
  gateway.fail('drop', { path: '/v1', times: 1 })
  await expect(ask('one')).rejects.toThrow()
  expect(await ask('two')).toContain('two')

  gateway.fail('hang')
  const hanging = ask('three').catch(() => 'ended')
  // A request is recorded before its fault applies, so the third entry proves that it has arrived
  // and hangs.
  await expect.poll(() => gateway.requests, { timeout: 20_000 }).toHaveLength(3)
  await gateway.close()
  expect(await hanging).toBe('ended')
})
