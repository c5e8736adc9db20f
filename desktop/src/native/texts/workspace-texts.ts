/*
 * Holds the wording for choosing a workspace folder, for the warning about a removable drive and
 * for the refusal of unsupported storage, in English and Chinese. The entries are plain strings
 * except blockedMessage, which is a function because it names the filesystem.
 */
import { DESKTOP_PRODUCT_NAME } from '../../base/identity.ts'
import { pairedTexts } from '../../contracts/locale.ts'

export const workspaceCopy = pairedTexts({
  en: {
    chooserTitle: 'Select Workspace Directory',
    removableTitle: 'Removable Workspace',
    removableMessage: 'This workspace is on a removable NTFS/ReFS drive.',
    removableDetail: `Disconnecting the drive while ${DESKTOP_PRODUCT_NAME} is running can break commands or plugin operations. Keep it connected.`,
    blockedTitle: 'Unsupported Workspace Storage',
    // The default stands in for undefined alone: blockedMessage('exFAT') begins with 'exFAT
    // cannot', blockedMessage() with 'This filesystem cannot'. An empty string would be used as
    // given.
    blockedMessage: (fileSystem = 'This filesystem') =>
      `${fileSystem} cannot safely host a ${DESKTOP_PRODUCT_NAME} workspace.`,
    blockedDetail:
      'Choose a folder on a local NTFS or ReFS volume. exFAT, FAT32, network drives, and uninspectable volumes are not persisted as workspaces.',
    useFolder: 'Use This Folder',
    chooseAnother: 'Choose Another Folder',
  },
  zh: {
    chooserTitle: '选择工作区目录',
    removableTitle: '外接工作区',
    removableMessage: '这个工作区位于可移除的 NTFS/ReFS 磁盘上。',
    removableDetail: '使用过程中拔出磁盘会导致命令或插件操作失败。请保持磁盘连接。',
    blockedTitle: '不支持的工作区存储',
    blockedMessage: (fileSystem = '当前文件系统') =>
      `${fileSystem} 不能安全用作 ${DESKTOP_PRODUCT_NAME} 工作区。`,
    blockedDetail:
      '请选择本地 NTFS 或 ReFS 磁盘上的文件夹。exFAT、FAT32、网络盘和无法检测的磁盘不会被保存为工作区。',
    useFolder: '使用此文件夹',
    chooseAnother: '选择其他文件夹',
  },
})
