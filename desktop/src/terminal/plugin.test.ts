/*
 * Mounts the plugin in a real context with a recording runtime, and follows its tray entry from
 * registration to disposal, or to the refusal on Linux.
 */
import { Context } from '@tarnel-ai/korvel'
import { expect, test } from 'vitest'
import { recordingRuntime } from '../../testing/recording-runtime.ts'
import * as plugin from '../terminal.ts'

function mount(runtime: object) {
  const ctx = new Context()
  ctx.reflect.provide('desktopRuntime', runtime)
  return ctx.plugin(plugin)
}

test('offers the terminal in the tray, in the current language, for as long as its generation lives', async () => {
  const runtime = recordingRuntime('darwin')
  const fiber = mount(runtime)
  await fiber
  const [item] = runtime.trayItems
  expect([item?.group, item?.order, item?.label()]).toEqual(['tools', 10, 'Open Tovu Terminal'])
  // The label is asked for again after the switch, without a new registration, so it has to read
  // the locale on each call.
  Object.assign(runtime, { locale: 'zh' })
  expect(item?.label()).toBe('打开 Tovu 终端')

  item?.invoke()
  expect(runtime.openTerminal).toHaveBeenCalledOnce()
  await fiber.dispose()
  expect(runtime.trayItems.size).toBe(0)
})

test('fails loudly on Linux', async () => {
  const runtime = recordingRuntime('linux')
  await expect(Promise.resolve(mount(runtime))).rejects.toThrow('supported on macOS and Windows')
  expect(runtime.trayItems.size).toBe(0)
})
