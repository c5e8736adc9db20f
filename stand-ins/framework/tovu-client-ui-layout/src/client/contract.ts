import type {} from '@tarnel-ai/tovu-client-ui-renderer/client'
import type {} from '@tarnel-ai/tovu-web-frontend/types'

declare module '@tarnel-ai/tovu-web-frontend/types' {
  interface ClientServices {
    layout: ILayout
  }
}

declare module '@tarnel-ai/tovu-client-ui-renderer/client' {
  interface SlotMap {
    sidebar: { collapsed: boolean; width: number }
    /** Keyed by main-panel id; `conversation` shows while no panel is selected. */
    main: object
    rightbar: { width: number; viewportWidth: number; canShow: boolean }
    'shell.overlay': object
  }
  interface RootHooks {
    panelInfo: PanelInfo
  }
}

export type MainPanelId = string

export interface PanelInfo {
  /** Null for the conversation. */
  readonly activePanelId: MainPanelId | null
}

export interface ILayout {
  selectPanel(panelId: MainPanelId | null): void
  /** The signal is aborted by the next navigation or selection. */
  beginNavigation(): AbortSignal
  toggleSidebar(): void
  openRightbar(track: boolean, fullscreen: boolean): void
  closeRightbar(): void
}
