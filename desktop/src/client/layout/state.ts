/*
 * Keeps the selected main panel and the column wishes in one store, as frozen values that are
 * replaced and not changed. Column methods go through publish, which leaves the panel object
 * alone, while selectPanel leaves the columns object alone, so a reader of one half sees the same
 * reference when the other changes. Navigation lives outside the store: starting one or selecting
 * a panel aborts the one before, without telling subscribers.
 */
import type { ILayout, MainPanelId, PanelInfo } from '@tarnel-ai/tovu-client-ui-layout/client'
import { createStore } from '../page/store.ts'
import {
  clampWidth,
  type DesktopLayoutSnapshot,
  RIGHTBAR_MAX_RATIO,
  RIGHTBAR_MIN,
  SIDEBAR_DEFAULT,
  SIDEBAR_MAX,
  SIDEBAR_MIN,
} from './columns.ts'

export type DesktopLayoutService = ILayout

const CONVERSATION: PanelInfo = Object.freeze({ activePanelId: null })

const INITIAL_COLUMNS: DesktopLayoutSnapshot = Object.freeze({
  sidebar: SIDEBAR_DEFAULT,
  rightbar: null,
  rightbarShown: false,
  rightbarTrack: false,
  rightbarFullscreen: false,
  narrow: false,
  narrowExpanded: false,
})

/** The framework's `layout` service and the desktop frame's store in one: the main panel and the columns. */
export class DesktopLayoutState implements DesktopLayoutService {
  private readonly store = createStore({ panel: CONVERSATION, columns: INITIAL_COLUMNS })
  private readonly isRegistered: (panelId: MainPanelId) => boolean
  private navigation = new AbortController()

  constructor(isRegistered: (panelId: MainPanelId) => boolean = () => false) {
    this.isRegistered = isRegistered
  }

  subscribe(listener: () => void): () => void {
    return this.store.subscribe(listener)
  }

  getPanelInfo(): PanelInfo {
    return this.store.getSnapshot().panel
  }

  /**
   * The registration check comes first, so a refused panel leaves the current navigation running.
   * The abort precedes the equality check, because choosing the panel already shown must still
   * cancel a pending navigation.
   */
  selectPanel(panelId: MainPanelId | null): void {
    if (panelId !== null && !this.isRegistered(panelId))
      throw new Error(`layout.selectPanel: main panel "${panelId}" is not registered`)
    this.navigation.abort()
    if (panelId === this.getPanelInfo().activePanelId) return
    this.store.set({ ...this.store.getSnapshot(), panel: Object.freeze({ activePanelId: panelId }) })
  }

  /** Returns to the conversation when the selected panel's plugin has gone. */
  retainMainPanels(): void {
    const { activePanelId } = this.getPanelInfo()
    if (activePanelId !== null && !this.isRegistered(activePanelId)) this.selectPanel(null)
  }

  beginNavigation(): AbortSignal {
    this.navigation.abort()
    this.navigation = new AbortController()
    return this.navigation.signal
  }

  dispose(): void {
    this.navigation.abort()
  }

  getSnapshot(): DesktopLayoutSnapshot {
    return this.store.getSnapshot().columns
  }

  /**
   * A narrow frame flips only narrowExpanded and so keeps the preferred width. A wide frame
   * overwrites the width: 334 becomes 0, and the next toggle gives 280.
   */
  toggleSidebar(): void {
    const { narrow, narrowExpanded, sidebar } = this.getSnapshot()
    this.publish(
      narrow ? { narrowExpanded: !narrowExpanded } : { sidebar: sidebar === 0 ? SIDEBAR_DEFAULT : 0 },
    )
  }

  /**
   * Repeating the same value must not publish, or it would fold a sidebar that the user has just
   * expanded.
   */
  setNarrow(narrow: boolean): void {
    if (narrow !== this.getSnapshot().narrow) this.publish({ narrow, narrowExpanded: false })
  }

  openRightbar(track: boolean, fullscreen: boolean): void {
    const now = this.getSnapshot()
    if (now.rightbarShown && now.rightbarTrack === track && now.rightbarFullscreen === fullscreen) return
    this.publish({
      rightbarShown: true,
      rightbarTrack: track,
      rightbarFullscreen: fullscreen,
      narrowExpanded: now.narrowExpanded && !now.narrow,
    })
  }

  closeRightbar(): void {
    if (this.getSnapshot().rightbarShown)
      this.publish({ rightbarShown: false, rightbarTrack: false, rightbarFullscreen: false })
  }

  /**
   * The result is at least 264, so dragging can't select the compact rail; 0 comes only from
   * toggleSidebar.
   */
  setSidebar(width: number): void {
    this.publish({ sidebar: clampWidth(width, SIDEBAR_MIN, SIDEBAR_MAX) })
  }

  /**
   * The inner Math.max keeps the upper bound from falling below the lower one. In a viewport of
   * 400 the ratio allows 280, and clampWidth would return that instead of the minimum of 300.
   */
  setRightbar(width: number, viewport: number): void {
    this.publish({
      rightbar: clampWidth(width, RIGHTBAR_MIN, Math.max(RIGHTBAR_MIN, viewport * RIGHTBAR_MAX_RATIO)),
    })
  }

  private publish(changes: Partial<DesktopLayoutSnapshot>): void {
    this.store.set({
      panel: this.getPanelInfo(),
      columns: Object.freeze({ ...this.getSnapshot(), ...changes }),
    })
  }
}
