/*
 * Boots the client page. The ids in `__TOVU_BOOT__` become loader entries, whose modules come from
 * the module system and pass through `clientPlugin`. Once the fiber tree is idle, an entry that is
 * not active stops the boot with an error; otherwise the UI is mounted into `#root`. A rejection
 * of `start` ends in `showReport`, which shows its message in the page.
 */
import * as korvel from '@tarnel-ai/korvel'
import { type Entry, failureOf, hasFailed, Loader } from '@tarnel-ai/korvel-plugin-loader'
import type { UiRenderer } from '@tarnel-ai/tovu-client-ui-renderer/client'
import * as react from 'react'
import * as jsxRuntime from 'react/jsx-runtime'
import * as reactDom from 'react-dom'
import * as reactDomClient from 'react-dom/client'
import { createModuleSystem, type ModuleLoader } from './module-system.ts'
import { clientPlugin } from './plugin-view.ts'

declare const __ModuleLoader__: ModuleLoader
declare const __TOVU_BOOT_READY__: Promise<unknown>
declare const __TOVU_BOOT__: { entries: { id: string }[] }

declare module '@tarnel-ai/korvel' {
  interface Services {
    uiRenderer: UiRenderer
    locale: Parameters<UiRenderer['mount']>[1]
  }
}

/**
 * Plugins that require these ids get the instances the shell itself uses. A second copy of React
 * would break hooks.
 */
const staticModules = {
  react,
  'react/jsx-runtime': jsxRuntime,
  'react-dom': reactDom,
  'react-dom/client': reactDomClient,
  '@tarnel-ai/korvel': korvel,
}

/**
 * Gives an empty list for an active entry, so `flatMap` collects problems alone. An entry that has
 * not failed but is not active either is reported with the services that its fiber still misses.
 */
function problemOf(entry: Entry): string[] {
  if (entry.fiber?.state === korvel.FiberState.active) return []
  const problem = hasFailed(entry) ? failureOf(entry) : `waiting for ${entry.fiber?.missing.join(', ')}`
  return [`${entry.options.name}: ${problem}`]
}

function showReport(failure: unknown): void {
  // Text is set through `textContent`, so markup inside an error message is shown as text and not
  // parsed.
  const element = (tag: string, textContent = '') =>
    Object.assign(document.createElement(tag), { textContent })
  const report = element('section')
  const detail = failure instanceof Error ? failure.message : String(failure)
  report.append(element('div', 'Failed to load plugins'), element('pre', detail))
  document.querySelector('[data-tovu-boot]')?.replaceChildren(report)
}

async function start(): Promise<void> {
  // Scripts in the body may still want to wrap `create`.
  await __TOVU_BOOT_READY__
  __ModuleLoader__.load({ id: 'client-modules', factory: () => createModuleSystem })
  const modules = __ModuleLoader__.create({ staticModules })

  const ctx = new korvel.Context()
  ctx.logger.exporter({ export: ({ type, name, args }) => console[type](`[${name}]`, ...args) })
  const loader = new Loader(ctx)
  loader.internal = { import: async (id) => clientPlugin(id, modules.require(id)) }
  const entries = await loader.mount(__TOVU_BOOT__.entries.map(({ id }) => ({ id, name: id })))
  // States are read after the tree is idle, because before that an entry may still be waiting for
  // a service that another one is about to provide.
  await ctx.fiber.tree.idle()
  const problems = entries.flatMap(problemOf)
  if (problems.length > 0) throw new Error(problems.join('\n'))

  const root = document.getElementById('root')
  if (root) ctx.uiRenderer.mount(root, ctx.locale)
}

start().catch(showReport)
