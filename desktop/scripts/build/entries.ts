// What the package is built into: output name in `lib`, and its source below `src`.

/** Loaded by Electron's main process. */
export const MAIN_PROCESS_ENTRIES: Record<string, string> = {
  main: 'launcher/main.ts',
  'native-runtime': 'native/runtime.ts',
}

/** Loaded by the Host, a worker or a command. Electron's API does not exist there. */
export const SCRIPT_MODE_ENTRIES: Record<string, string> = {
  index: 'index.ts',
  webserver: 'webserver.ts',
  'host-process-entry': 'host/process/entry.ts',
  runtime: 'contracts/runtime.ts',
  notifications: 'notifications.ts',
  profile: 'profile.ts',
  profiles: 'profiles.ts',
  'profile-service': 'profile-service.ts',
  pnpm: 'pnpm.ts',
  'transcript-view-seed': 'profiles/settings/transcript-view-seed.ts',
  'desktop-plugins': 'desktop-plugins.ts',
  'profile-manager': 'profiles/catalog/profile-manager.ts',
  'module-resolution': 'profiles/resolution/module-resolution.ts',
  'desktop-cli': 'launcher/desktop-cli.ts',
  terminal: 'terminal.ts',
  'windows-pwsh-sandbox': 'windows-pwsh-sandbox.ts',
  'windows-acl-runner': 'terminal/sandbox/trampoline.ts',
  'desktop-runtime-environment': 'terminal/command-runtime.ts',
  'desktop-terminal': 'terminal/profile-terminal/launch.ts',
  diagnostics: 'diagnostics.ts',
  'image-tool': 'image-tool.ts',
  'agent-audit': 'desktop-agent-audit.ts',
  updates: 'updates.ts',
  'update-checker': 'updates/check/version-check.ts',
  'update-download': 'updates/download/download.ts',
  'diagnostic-export-worker': 'diagnostics/archive/worker.ts',
  'packaged-runtime-smoke': 'packaged-smokes/runtime-entry.ts',
  'packaged-host-smoke': 'packaged-smokes/host-entry.ts',
}

/** Run before a window's page, in its sandbox. */
export const PRELOAD_ENTRIES: Record<string, string> = {
  preload: 'native/preload/file-path.ts',
  'compatibility-preload': 'native/preload/compatibility-chrome.ts',
}

/** Documents of the local pages, each `src/native-ui/<name>.html`. */
export const NATIVE_PAGES: string[] = [
  'compatibility-chrome',
  'desktop-dialog',
  'profile-create',
  'profile-selector',
  'recovery',
  'transition',
  'user-login',
]
