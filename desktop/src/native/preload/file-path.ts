// All that the product page gets of the desktop: no messaging and no file access.
import { contextBridge, webUtils } from 'electron'
import { DESKTOP_FILE_PATH_BRIDGE, type DesktopFilePathBridge } from '../../contracts/file-path-bridge.ts'

const bridge: DesktopFilePathBridge = {
  getPathForFile: (file) => webUtils.getPathForFile(file),
}

contextBridge.exposeInMainWorld(DESKTOP_FILE_PATH_BRIDGE, bridge)
