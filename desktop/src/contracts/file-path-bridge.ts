export const DESKTOP_FILE_PATH_BRIDGE = '__TOVU_DESKTOP_FILE_PATH__'

export interface DesktopFilePathBridge {
  /** The system's path of a dropped or picked file; empty for one that is not on disk. */
  getPathForFile(file: File): string
}

/** The bridge is absent in the resident window and in an ordinary browser. */
export interface DesktopFilePathBridgeWindow {
  readonly [DESKTOP_FILE_PATH_BRIDGE]?: DesktopFilePathBridge
}
