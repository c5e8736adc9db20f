export {
  type AdaptedWindowsAclExecution,
  adaptWindowsAclExecution,
  DesktopWindowsPwshSandbox,
  DesktopWindowsPwshSandbox as default,
  desktopWindowsPwshConfig,
  desktopWindowsPwshPath,
  type WindowsAclAdaptation,
} from './terminal/sandbox/pwsh-sandbox.ts'
