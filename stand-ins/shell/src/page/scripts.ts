// The functions of this folder reach a page as their source text, so each may use only its arguments.
import { randomUUID } from 'node:crypto'
import { HAS_DISPLAY } from '../process/environment.ts'
import { connectWorlds } from './context-bridge.ts'
import { dragAreas, withholdClicks } from './drag-areas.ts'
import { BINDING, RECEIVER, WORLD } from './messages.ts'
import { detachOpenedWindows, observePage } from './observer.ts'
import { runPreload } from './preload.ts'

export interface ScriptOptions {
  /** The source of the application's bridge script. */
  preload: string | undefined
  reportsSize: boolean
}

/** What runs in every new document before its own scripts, in this order. */
export function pageScripts({
  preload,
  reportsSize,
}: ScriptOptions): { source: string; worldName?: string }[] {
  const send = `(message) => ${BINDING}(JSON.stringify(message))`
  const observer = { worldName: WORLD, source: `(${observePage})(${send}, ${reportsSize}, ${HAS_DISPLAY})` }
  const dragging = { worldName: WORLD, source: `(${withholdClicks})(${dragAreas})` }
  const always = [observer, dragging, { source: `(${detachOpenedWindows})()` }]
  if (preload === undefined) return always

  const [toPage, toBridge] = [randomUUID(), randomUUID()]
  const connect = (incoming: string, outgoing: string) => `(${connectWorlds})('${incoming}', '${outgoing}')`
  const script = `function (require, process, module, exports) {\n${preload}\n}`
  const run = `(${runPreload})(${script}, ${send}, ${connect(toBridge, toPage)}, '${process.platform}')`
  return [
    ...always,
    { source: `if (window === top) ${connect(toPage, toBridge)}` },
    { worldName: WORLD, source: `if (window === top) globalThis.${RECEIVER} = ${run}` },
  ]
}
