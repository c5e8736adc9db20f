// The rail's entries and which one is open: one record for the whole page.
import type { ReactNode } from 'react'
import { createStore } from '../page/store.ts'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    desktopRail: DesktopRailService
  }
}

/** The name of an icon in the kit's set, or a ready element. */
export type DesktopRailIcon = ReactNode

export interface DesktopRailEntry {
  /** Registering an id again replaces its entry. */
  readonly id: string
  readonly icon: DesktopRailIcon
  readonly label: string
  /** Lower comes first; 100 when absent. */
  readonly order?: number
  readonly position?: 'top' | 'bottom'
  /** The surface that covers the Web client while the entry is open. */
  render(): ReactNode
}

export interface DesktopRailService {
  getActiveEntry(): string | undefined
  /** Without an id, returns to the chat. */
  setActiveEntry(id?: string | null): void
  registerEntry(entry: DesktopRailEntry): () => void
}

export interface DesktopRailSnapshot {
  readonly entries: readonly DesktopRailEntry[]
  readonly activeId: string | undefined
}

export const DESKTOP_USER_RAIL_ENTRY_ID = 'desktop-user'

/** These only supply a surface, and are never drawn as items. */
export const RESERVED_RAIL_ENTRY_IDS: ReadonlySet<string> = new Set([DESKTOP_USER_RAIL_ENTRY_ID])

const DEFAULT_ORDER = 100

const store = createStore<DesktopRailSnapshot>({ entries: [], activeId: undefined })

export const { getSnapshot: railSnapshot, subscribe: subscribeRail } = store

function setActiveEntry(id: string | undefined): void {
  if (id !== railSnapshot().activeId) store.set({ ...railSnapshot(), activeId: id })
}

export function closeDesktopRail(): void {
  setActiveEntry(undefined)
}

export function toggleDesktopRailEntry(id: string): void {
  setActiveEntry(id === railSnapshot().activeId ? undefined : id)
}

export function upsertFrameworkRailEntry(entry: DesktopRailEntry): () => void {
  const { entries, activeId } = railSnapshot()
  store.set({ entries: [...entries.filter(({ id }) => id !== entry.id), entry], activeId })
  return () => removeFrameworkRailEntry(entry.id)
}

export function removeFrameworkRailEntry(id: string): void {
  const { entries, activeId } = railSnapshot()
  store.set({
    entries: entries.filter((entry) => entry.id !== id),
    activeId: activeId === id ? undefined : activeId,
  })
}

export const RAIL_SERVICE: DesktopRailService = {
  getActiveEntry: () => railSnapshot().activeId,
  setActiveEntry: (id) => setActiveEntry(id ?? undefined),
  registerEntry(entry) {
    if (RESERVED_RAIL_ENTRY_IDS.has(entry.id))
      throw new Error(`rail entry id "${entry.id}" is reserved by the framework`)
    return upsertFrameworkRailEntry(entry)
  },
}

export function compareRailEntries(a: DesktopRailEntry, b: DesktopRailEntry): number {
  return (a.order ?? DEFAULT_ORDER) - (b.order ?? DEFAULT_ORDER) || a.id.localeCompare(b.id)
}

function inRenderOrder(entries: readonly DesktopRailEntry[]): DesktopRailEntry[] {
  return entries.filter(({ id }) => !RESERVED_RAIL_ENTRY_IDS.has(id)).sort(compareRailEntries)
}

export function sortedRailEntries(entries: readonly DesktopRailEntry[]): DesktopRailEntry[] {
  return inRenderOrder(entries.filter(({ position }) => position !== 'bottom'))
}

export function sortedRailFooterEntries(entries: readonly DesktopRailEntry[]): DesktopRailEntry[] {
  return inRenderOrder(entries.filter(({ position }) => position === 'bottom'))
}
