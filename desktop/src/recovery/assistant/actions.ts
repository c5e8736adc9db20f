// What each action of the Recovery page does.
import { dirname } from 'node:path'
import type {
  DesktopRecoveryTab,
  DesktopStartupRecoveryAction,
  RecoverySlotId,
} from '../../contracts/recovery.ts'
import { checkpointSlotLabel } from '../../contracts/recovery-texts.ts'
import { openConfigurationFile, openSettingsDocument } from './configuration-files.ts'
import type { ActionOutcome, AssistantSession } from './session.ts'

/** Where the page reopens afterwards. Any other action leaves the tab as it was. */
const TABS: Partial<Record<DesktopStartupRecoveryAction['action'], DesktopRecoveryTab>> = {
  'enter-safe-mode': 'quick',
  'preview-uninstall': 'plugins',
  'preview-checkpoint': 'rollback',
  'open-checkpoint': 'rollback',
  'switch-profile': 'profiles',
  'open-profile-creator': 'profiles',
  'begin-change-data-directory': 'data',
  'browse-data-directory': 'data',
  'apply-data-directory': 'data',
  'cancel-change-data-directory': 'data',
  'restore-default-data-directory': 'data',
  'factory-reset': 'data',
  'export-diagnostics': 'diagnostics',
  'open-settings-document': 'diagnostics',
  'open-profile-patch': 'diagnostics',
  'open-profile-manifest': 'diagnostics',
  'open-profile-directory': 'diagnostics',
}

/**
 * Runs inside `session.handle`, which receives the action's name along with the work. A failure
 * can thus be matched to the action that caused it, as `failureDialog` needs.
 */
export function handleRecoveryAction(
  session: AssistantSession,
  request: DesktopStartupRecoveryAction,
): Promise<void> {
  return session.handle(request.action, async () => {
    // Set before the work starts, so the page is on the right tab even when the action then throws
    // or is declined.
    session.state.activeTab = TABS[request.action] ?? session.state.activeTab
    return perform(session, request)
  })
}

function perform(session: AssistantSession, request: DesktopStartupRecoveryAction): unknown {
  const { options, surface } = session
  // Looked up only when a configuration action asks for it, so the other actions still work at a
  // stage that has no configuration paths.
  const paths = () => need(options.configurationPaths, 'Configuration files are')
  switch (request.action) {
    case 'enter-safe-mode':
      return enterSafeMode(session)
    case 'preview-uninstall':
      return uninstall(session, request.id)
    case 'preview-checkpoint':
      return rollBack(session, request.id)
    case 'open-checkpoint':
      return controllerOf(session).openCheckpoint(request.id)
    case 'switch-profile':
      return switchProfile(session, request.name, request.id)
    case 'open-profile-creator':
      return createProfile(session)
    case 'begin-change-data-directory':
      return openEditor(session)
    case 'browse-data-directory':
      return browse(session)
    case 'apply-data-directory':
      // The parser keeps outer spaces, so '  /新的 home ' becomes '/新的 home' here. It has already
      // refused blank paths, so something is left after trimming.
      return changeDirectory(session, request.path.trim())
    case 'cancel-change-data-directory':
      return closeEditor(session)
    case 'restore-default-data-directory':
      return restoreDefaultDirectory(session)
    case 'factory-reset':
      return factoryReset(session)
    case 'export-diagnostics':
      return session.archive.save()
    case 'show-diagnostics':
      return showArchive(session)
    case 'open-settings-document':
      return openSettingsDocument(paths().settingsDocument, surface.openPath)
    case 'open-profile-patch':
      return openConfigurationFile(paths().profilePatch, surface.openPath)
    case 'open-profile-manifest':
      return openConfigurationFile(paths().profileManifest, surface.openPath)
    case 'open-profile-directory':
      return openConfigurationFile(paths().profileDirectory, surface.openPath)
    case 'open-terminal':
      return need(options.openTerminal, 'The terminal is')()
    case 'restart':
      return restart(session)
    case 'quit':
      return session.quit()
    default:
      // Makes the compiler reject a new action that has no case above.
      return request satisfies never
  }
}

/**
 * Turns an absent capability into an error for this one action. The subject brings its own verb:
 * 'Safe Mode is' becomes 'Safe Mode is unavailable for this startup stage.'
 */
function need<T>(capability: T | undefined, subject: string): T {
  if (capability === undefined) throw new Error(`${subject} unavailable for this startup stage.`)
  return capability
}

const controllerOf = ({ options }: AssistantSession) =>
  need(options.controller, 'Desktop plugin recovery actions are')
const profilesOf = ({ options }: AssistantSession) => need(options.profileActions, 'Profile actions are')
const dataOf = ({ options }: AssistantSession) => need(options.dataActions, 'Tovu data management is')

/**
 * The session ends only when `runConfirmed` gives a truthy result; otherwise the Assistant stays
 * open. An active Safe Mode returns before the capability is required, so its absence is no error
 * then.
 */
async function enterSafeMode(session: AssistantSession): Promise<ActionOutcome> {
  if (session.options.safeModeActive) return 'unchanged'
  const prepare = need(session.options.enterSafeMode, 'Safe Mode is')
  if (await session.runConfirmed(session.confirmations.safeMode, prepare)) session.end('safe-mode')
}

/**
 * The preview comes first because the question needs the package name. Its `previewId` is what
 * gets executed, which ties the change to what the user confirmed. The snapshot is refreshed
 * before success is reported, so the page does not announce a removal beside the old plugin list.
 */
async function uninstall(session: AssistantSession, bundleId: string): Promise<void> {
  const controller = controllerOf(session)
  const preview = await controller.previewUninstall(bundleId)
  await session.runConfirmed(session.confirmations.uninstall(preview.packageName), async () => {
    const { packageName } = await controller.executeUninstall(preview.previewId)
    await session.refreshSnapshot()
    session.succeed(packageName, session.copy.uninstalledSuccess)
  })
}

/**
 * Follows the same path as `uninstall`: preview, question, execution by `previewId`, refresh,
 * notice.
 */
async function rollBack(session: AssistantSession, slotId: RecoverySlotId): Promise<void> {
  const controller = controllerOf(session)
  const preview = await controller.previewCheckpointRestore(slotId)
  await session.runConfirmed(session.confirmations.rollback(preview), async () => {
    const result = await controller.executeCheckpointRestore(preview.previewId)
    await session.refreshSnapshot()
    // The label is built from the slot that the controller reports back, not from the requested
    // one.
    const label = checkpointSlotLabel(session.options.locale, result.slotId)
    session.succeed(label, session.copy.rollbackSuccess(label))
  })
}

/**
 * Asks no question, unlike the other changes. The `token` is the id from the page's address and is
 * passed on for `switchProfile` to judge. Listing again afterwards moves the mark of the current
 * profile.
 */
async function switchProfile(session: AssistantSession, name: string, token: string): Promise<void> {
  const profiles = profilesOf(session)
  await session.whileBusy(async () => {
    await profiles.switchProfile(name, token)
    session.refreshProfiles()
    session.succeed(name, session.copy.profileSelectedSuccess)
  })
}

/** Not a busy operation: the Assistant stays usable while the creator is open. */
async function createProfile(session: AssistantSession): Promise<void> {
  const selected = () => session.state.profiles?.find((profile) => profile.current)?.name
  // Has to be read before the creator opens, since the outcome is found by comparing the current
  // profile before and after. If 'desktop' is current both times, no success is reported; if
  // 'work' is current afterwards, the notice names 'work'.
  const before = selected()
  await profilesOf(session).openCreator()
  session.refreshProfiles()
  const after = selected()
  if (after && after !== before) session.succeed(after, session.copy.profileSelectedSuccess)
}

async function openEditor(session: AssistantSession): Promise<void> {
  // Called only for its error: without data actions the user is not asked a question that leads
  // nowhere.
  dataOf(session)
  // An empty object means an open editor without a draft; undefined means a closed one.
  if (await session.confirm(session.confirmations.changeDirectory)) session.state.editor = {}
}

function closeEditor({ state }: AssistantSession): void {
  state.editor = undefined
}

async function browse(session: AssistantSession): Promise<void> {
  // The chooser opens in the parent, so for '/data/home' it starts in '/data' with the current
  // directory in view.
  const startIn = dirname(dataOf(session).currentDirectory)
  const { surface, copy } = session
  const draft = await session.ask(() => surface.chooseFolder(copy.selectDataDirectory, startIn))
  // A choice also opens the editor if it was closed. Cancelling keeps the editor and its draft as
  // they were.
  if (draft) session.state.editor = { draft }
}

async function changeDirectory(session: AssistantSession, draft: string): Promise<void> {
  const { dataActions } = session.options
  // The editor opens only after a confirmation or a native choice, so it stands for the user's consent.
  if (!dataActions || !session.state.editor) throw new Error('Tovu data-directory change is not active.')
  // Stored before the attempt, so that after a failure the editor still holds the path that was
  // tried.
  session.state.editor = { draft }
  await session.whileBusy(() => dataActions.changeDirectory(draft, session.signal))
  // Reached only when the change succeeds. A rejection skips it, and the Assistant stays open.
  session.end('restart')
}

async function restoreDefaultDirectory(session: AssistantSession): Promise<ActionOutcome> {
  const data = dataOf(session)
  if (data.usingDefaultDirectory) return 'unchanged'
  // Read once and used both to pick the question and to carry out the restore. Reading it again
  // later could create a directory after the user had agreed only to switch to an existing one.
  const missing = data.defaultDirectoryMissing()
  const { createDefault, restoreDefault } = session.confirmations
  const restore = () => data.restoreDefaultDirectory(session.signal, missing)
  if (await session.runConfirmed(missing ? createDefault : restoreDefault, restore)) session.end('restart')
}

async function factoryReset(session: AssistantSession): Promise<void> {
  const data = dataOf(session)
  // The question names the directory that is about to be reset.
  const confirmation = session.confirmations.factoryReset(data.currentDirectory)
  if (await session.runConfirmed(confirmation, () => data.resetDirectory())) session.end('restart')
}

function showArchive({ archive, state, surface }: AssistantSession): void {
  // Until an archive has been saved there is nothing to show, and the tab stays as it is.
  if (!archive.path) return
  state.activeTab = 'diagnostics'
  surface.showInFolder(archive.path)
}

async function restart(session: AssistantSession): Promise<ActionOutcome> {
  if (await session.confirm(session.confirmations.restart)) session.end('restart')
  return 'unchanged'
}
