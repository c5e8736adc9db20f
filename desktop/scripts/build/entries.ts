// What the package is built into: output name in `lib`, and its source below `src`.

/** Loaded by Electron's main process. */
export const MAIN_PROCESS_ENTRIES: Record<string, string> = {}

/** Loaded by the Host, a worker or a command. Electron's API does not exist there. */
export const SCRIPT_MODE_ENTRIES: Record<string, string> = {
  runtime: 'contracts/runtime.ts',
  profile: 'profile.ts',
  'desktop-plugins': 'desktop-plugins.ts',
  'profile-manager': 'profiles/catalog/profile-manager.ts',
  'module-resolution': 'profiles/resolution/module-resolution.ts',
  'desktop-cli': 'launcher/desktop-cli.ts',
  diagnostics: 'diagnostics.ts',
  'diagnostic-export-worker': 'diagnostics/archive/worker.ts',
}

/** Run before a window's page, in its sandbox. */
export const PRELOAD_ENTRIES: Record<string, string> = {}

/** Documents of the local pages, each `src/native-ui/<name>.html`. */
export const NATIVE_PAGES: string[] = []
