// What the booted Host must offer, to its plugins and to the native runtime.
import { isDeepStrictEqual } from 'node:util'
import type { Context } from '@tarnel-ai/korvel'
import type {} from '@tarnel-ai/tovu-agent-presets'
import type {} from '@tarnel-ai/tovu-host-directory-picker-browse'
import { errorMessage } from '../../../src/contracts/errors.ts'
import type { DesktopRendererAccessHeader } from '../../../src/contracts/runtime.ts'
import type { DesktopCurrentProfile } from '../../../src/profile-service.ts'
import { check, checkUrl } from '../check.ts'
import type { WindowsRuntimeSubstitute } from './runtime.ts'

/**
 * Both checks look at services on the booted root. The pnpm one only has to exist, while the
 * active profile has to match the one that the caller expects.
 */
export function checkDesktopServices(root: Context, profile: DesktopCurrentProfile): void {
  check(root.get('desktopPnpm'), 'assembled desktop profile is missing the desktop pnpm Host capability')
  // The comparison is by structure, so a separate but equal copy of the profile passes, and a
  // field that is extra, absent or different fails.
  check(
    isDeepStrictEqual(root.desktopProfiles.current, profile),
    'assembled desktop profile service has the wrong active identity',
  )
}

export async function checkPresets(root: Context): Promise<void> {
  const presets = root.get('agentPresets')
  check(presets, 'assembled Windows profile is missing the agent preset roster')
  // Resolving can answer with another preset's id, so the answer is compared with the name asked
  // for. Asking for builder and getting standard back fails here.
  const checkResolution = async (name: string) => {
    const { id } = await presets.resolve(name)
    check(id === name, `assembled Windows profile remapped ${name} preset to ${id}`)
  }
  const ids = (await presets.list()).map(({ id }) => id)
  // Joining the ids pins their order as well as their number: builder,standard fails, and so does
  // a third preset.
  check(
    ids.join() === 'standard,builder',
    `assembled Windows profile exposes unexpected presets: ${ids.join(', ')}`,
  )
  await checkResolution('builder')
  try {
    // Mounts the market's builder tools, which only the profile's resolver can find.
    await presets.standingKeyFor('builder')
  } catch (cause) {
    // The new message tells which step failed, and the original error stays attached as the cause.
    throw new Error(`builder preset failed to mount: ${errorMessage(cause)}`, { cause })
  }
  check(
    presets.defaultId === 'standard',
    `assembled Windows profile selected unexpected default ${presets.defaultId}`,
  )
  await checkResolution('standard')
}

/**
 * A plugin that never ran leaves no probe. The comparison then sees undefined and fails, and the
 * message prints undefined.
 */
export function checkProbe(root: Context, current: DesktopCurrentProfile): void {
  const probe = root.get('desktopHostServiceProbe')
  check(
    isDeepStrictEqual(probe, {
      current,
      pnpm: { serviceName: 'desktopPnpm', lookupRun: 'function', run: 'function' },
    }),
    `profile-local Host service plugin produced an unexpected probe: ${JSON.stringify(probe)}`,
  )
}

export async function checkDirectoryPicker(root: Context, home: string): Promise<void> {
  const picker = root.get('directoryPicker')?.capability()
  // With no picker service the optional chain yields undefined, so the same check covers a missing
  // picker and one of another kind. Passing it is what makes the list call below possible.
  check(picker?.kind === 'browse', `assembled Windows profile selected ${picker?.kind} directory picker`)
  const { path } = await picker.list(home)
  // Strings are compared exactly, so home has to be spelled as the picker reports it. A path
  // through a symbolic link fails if the picker answers with the real path.
  check(path === home, `assembled Windows browse picker listed ${path} instead of ${home}`)
}

export function checkShell(
  { spec, themeSource }: WindowsRuntimeSubstitute,
  port: number,
  header: DesktopRendererAccessHeader,
): void {
  // The query is compared as one string, so the order of the parameters counts. The platform and
  // version equal those of WindowsRuntimeSubstitute and have to change together with them.
  const markers = 'tovu-desktop-mode=advanced&tovu-desktop-platform=win32&tovu-desktop-version=2.0.0'
  checkUrl(
    spec.url === `http://127.0.0.1:${port}/?${markers}&tovu-desktop-material=off&tovu-desktop-mica=1`,
    'desktop plugin produced an unexpected renderer URL',
    spec.url,
  )
  check(spec.mode === 'advanced', `desktop plugin produced an unexpected shell mode: ${spec.mode}`)
  // This is identity, not equality: the spec must carry the very header object that was passed in,
  // and a copy with the same name and value fails.
  check(
    spec.rendererAccessHeader === header,
    'assembled profile did not preserve the launcher browser capability',
  )
  check(themeSource === 'system', `desktop plugin produced an unexpected native theme source: ${themeSource}`)
}

export function checkTray({ trayItems }: WindowsRuntimeSubstitute): void {
  // A label is a function, so each lookup reads the row's present text, which has to match in
  // full, including the ellipsis.
  const item = (label: string) => [...trayItems].find((candidate) => candidate.label() === label)
  check(item('Check for Updates…'), 'assembled desktop profile is missing the update tray command')
  // The terminal's row follows the operating system that runs the Host, whatever was composed.
  check(
    process.platform === 'linux' || item('Open Tovu Terminal'),
    'assembled desktop profile is missing the terminal tray command',
  )
  // A missing row, a row without a submenu and an empty submenu all end as undefined and fail.
  // Only the first entry is examined.
  check(
    item('Profile: desktop')?.submenu?.()[0]?.label() === 'desktop',
    'assembled desktop profile is missing the active profile tray submenu',
  )
}
