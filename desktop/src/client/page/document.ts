// The changes that this plugin makes to the document. Each returns what undoes it.
import type { ReactNode } from 'react'
import { createRoot } from 'react-dom/client'

const PLUGIN = 'tovu-plugin-desktop'

/** One disposer for several, which run last to first. */
export function disposeAll(...disposers: (() => unknown)[]): () => void {
  return () => {
    for (const dispose of [...disposers].reverse()) dispose()
  }
}

export function installStyles(name: string, text: string, id?: string): () => void {
  const element = document.createElement('style')
  if (id) element.id = id
  Object.assign(element.dataset, { plugin: PLUGIN, pluginCss: `${PLUGIN}/${name}` })
  element.textContent = text
  document.head.append(element)
  return () => element.remove()
}

/** Leaves a sheet that is already there to whoever installed it. */
export function installStylesOnce(name: string, text: string, id: string): () => void {
  if (typeof document === 'undefined' || document.getElementById(id)) return () => {}
  return installStyles(name, text, id)
}

export function markElement(element: Element, attributes: Record<string, string>): () => void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, value)
  return () => {
    for (const name of Object.keys(attributes)) element.removeAttribute(name)
  }
}

export function addBodyClass(name: string): () => void {
  document.body.classList.add(name)
  return () => document.body.classList.remove(name)
}

/** Renders into a new child of the body, outside the Web client's own root. It goes last unless `before` says. */
export function mountOnBody(
  { role, className, before = null }: { role: string; className: string; before?: Node | null },
  content: ReactNode,
): () => void {
  const host = Object.assign(document.createElement('div'), { className })
  Object.assign(host.dataset, { plugin: PLUGIN, role })
  document.body.insertBefore(host, before)
  const root = createRoot(host)
  root.render(content)
  return () => {
    root.unmount()
    host.remove()
  }
}
