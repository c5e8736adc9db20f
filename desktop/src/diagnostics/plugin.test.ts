import { Context } from '@tarnel-ai/korvel'
import { expect, test } from 'vitest'
import type { DesktopTrayItem } from '../contracts/runtime.ts'
import * as plugin from '../diagnostics.ts'

test('offers the export in the tray, in the current language, for as long as its generation lives', async () => {
  const tray = new Set<DesktopTrayItem>()
  const exporting = Promise.resolve()
  const runtime = {
    locale: 'en',
    exportDiagnostics: () => exporting,
    registerTrayItem(item: DesktopTrayItem) {
      tray.add(item)
      return { dispose: () => tray.delete(item) }
    },
  }
  const ctx = new Context()
  ctx.reflect.provide('desktopRuntime', runtime)
  const fiber = ctx.plugin(plugin)
  await fiber

  runtime.locale = 'zh'
  const [item] = tray
  expect([item?.group, item?.order, item?.label()]).toEqual(['tools', 20, '导出诊断信息…'])
  expect(item?.invoke()).toBe(exporting)
  await fiber.dispose()
  expect(tray.size).toBe(0)
})
