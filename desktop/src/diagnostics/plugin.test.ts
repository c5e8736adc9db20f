/*
 * Loads the diagnostics plugin into a real context with a recording runtime and follows its tray
 * entry from registration to disposal.
 */
import { Context } from '@tarnel-ai/korvel'
import { expect, test } from 'vitest'
import { recordingRuntime } from '../../testing/recording-runtime.ts'
import * as plugin from '../diagnostics.ts'

test('offers the export in the tray, in the current language, for as long as its generation lives', async () => {
  const exporting = Promise.resolve()
  const runtime = { ...recordingRuntime(), locale: 'en', exportDiagnostics: () => exporting }
  const ctx = new Context()
  ctx.reflect.provide('desktopRuntime', runtime)
  const fiber = ctx.plugin(plugin)
  await fiber

  // Changed after registration, so the Chinese label proves that the language is read when the
  // label is asked for.
  runtime.locale = 'zh'
  const [item] = runtime.trayItems
  expect([item?.group, item?.order, item?.label()]).toEqual(['tools', 20, '导出诊断信息…'])
  expect(item?.invoke()).toBe(exporting)
  await fiber.dispose()
  expect(runtime.trayItems.size).toBe(0)
})
