/*
 * Checks the promises that the recovery controller makes to its callers: what a snapshot reveals,
 * which targets it accepts, and when a previewed change may run. Changes take two steps, a preview
 * that issues an id and an execution that uses it up, and most tests try to break the link between
 * the two. Each test gets its own profile from `recoverableProfile`, whose `hooks` stand in for
 * the outside effects and whose `world` holds the clock and the current profile name.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { HEALTHY_PATCH, recoverableProfile } from '../../testing/recovery.ts'

/**
 * Matches the error by name and code, as callers decide by `code`; `more` adds further fields to
 * compare, and an explicit undefined there demands that the field is unset.
 */
const refused = (result: Promise<unknown>, code: string, more = {}) =>
  expect(result).rejects.toMatchObject({ name: 'DesktopStartupRecoveryControllerError', code, ...more })

test('describes bundles and slots under stable ids, with no path or digest', async () => {
  const { controller, snapshot } = await recoverableProfile()
  // Only the bundle that the profile owns offers an action; a null marks one that cannot be
  // uninstalled from here.
  expect(snapshot.bundles.map(({ owner, action }) => `${owner} ${action}`)).toEqual([
    'core null',
    'core null',
    'external null',
    'profile uninstall',
  ])
  expect(snapshot.checkpoints).toEqual([
    expect.objectContaining({ slotId: 'slot-1', status: 'available', fileCount: 2, pluginCount: 3 }),
    { slotId: 'slot-2', status: 'empty' },
    { slotId: 'slot-3', status: 'empty' },
  ])
  // The patterns stand for the temporary folder's path, the internal snapshot id and a digest of
  // 64 hex digits.
  expect(JSON.stringify(snapshot)).not.toMatch(/tovu-test-|snapshotId|[\da-f]{64}/)
  expect(await controller.snapshot()).toEqual(snapshot)
})

test('refuses targets that it never issued or that cannot be changed', async () => {
  const { controller, idOf, hooks } = await recoverableProfile()
  const other = await recoverableProfile()
  // The same plugin name in another profile: an id is valid only for the controller that issued
  // it.
  await refused(controller.previewUninstall(other.idOf('broken')), 'invalid-target')
  await refused(controller.previewUninstall(idOf('loose')), 'immutable-target')
  await refused(controller.previewUninstall(idOf('@tarnel-ai/tovu-base')), 'immutable-target')
  await refused(controller.previewCheckpointRestore('slot-2'), 'invalid-target')
  await refused(controller.openCheckpoint('slot-2'), 'invalid-target')
  hooks.openCheckpointDirectory.mockRejectedValue(new Error('/private/path'))
  // The cause holds a private path, so the error must carry the fixed message and no technical
  // detail.
  await refused(controller.openCheckpoint('slot-1'), 'state-unavailable', { diagnosticDetail: undefined })
})

test('executes a preview once, and never one that is foreign, expired or evicted', async () => {
  const { controller, idOf, hooks, world } = await recoverableProfile()
  const preview = async () => (await controller.previewUninstall(idOf('broken'))).previewId
  const other = await recoverableProfile()
  const foreign = (await other.controller.previewUninstall(other.idOf('broken'))).previewId
  const otherKind = (await controller.previewCheckpointRestore('slot-1')).previewId
  const expired = await preview()
  // Moves the controller's clock far enough for a preview to expire, without any real waiting.
  world.now += 300_000
  for (const id of [foreign, otherKind, expired])
    await refused(controller.executeUninstall(id), 'preview-expired')

  const [evicted, oldestLive] = [await preview(), await preview()]
  // Brings the number of new previews to 257: two above and 255 here. That is one too many, so the
  // oldest is dropped while the second oldest, with 255 newer ones after it, still runs.
  for (let count = 2; count < 257; count++) await preview()
  await refused(controller.executeUninstall(evicted), 'preview-expired')
  expect(await controller.executeUninstall(oldestLive)).toEqual({
    action: 'uninstall',
    packageName: 'broken',
  })
  await refused(controller.executeUninstall(oldestLive), 'preview-expired')
  expect(hooks.uninstallPlugin.mock.calls).toEqual([['broken']])
})

test('runs one execution at a time, and does not take a removal that changed nothing for a success', async () => {
  const { controller, idOf, hooks, profileDir } = await recoverableProfile()
  // Keeps the removal unfinished until the test resolves it, so that the restore below meets an
  // execution in progress.
  const removal = Promise.withResolvers<undefined>()
  hooks.uninstallPlugin.mockReturnValue(removal.promise)
  const restore = await controller.previewCheckpointRestore('slot-1')
  const running = controller.executeUninstall((await controller.previewUninstall(idOf('broken'))).previewId)
  await refused(controller.executeCheckpointRestore(restore.previewId), 'operation-in-progress')

  // The hook reports success although the plugin is still in the profile. The controller has to
  // look at the profile itself to notice.
  removal.resolve(undefined)
  await refused(running, 'operation-failed', {
    message: expect.stringContaining('the plugin remains'),
    operationStage: 'plugin-change',
  })
  // Being refused for a running operation did not use up this preview, and the failed removal has
  // released the way for it.
  await controller.executeCheckpointRestore(restore.previewId)
  expect(readFileSync(join(profileDir, 'korvel.patch.yml'), 'utf8')).toBe(HEALTHY_PATCH)
})

test('reports a failed rebuild masked and cut, and still owes it at the next restore', async () => {
  const { controller, hooks } = await recoverableProfile()
  const restore = async () =>
    controller.executeCheckpointRestore((await controller.previewCheckpointRestore('slot-1')).previewId)
  // Over 30,000 characters, so the detail is cut at 24,000. The `s` flag in the pattern lets the
  // dot match line breaks too.
  hooks.afterCheckpointRestore.mockRejectedValueOnce(`password=hunter2 ${'x '.repeat(15_000)}`)
  await refused(restore(), 'operation-failed', {
    operationStage: 'dependency-materialization',
    diagnosticDetail: expect.stringMatching(/^(?!.*hunter2).{24000}\n… output truncated$/s),
  })
  await restore()
  await restore()
  // The first restore fails in the rebuild, so the second must ask for it again; only after that
  // one succeeds does the third report that none is needed.
  expect(hooks.afterCheckpointRestore.mock.calls.flat()).toMatchObject(
    [true, true, false].map((dependencyMaterializationRequired) => ({ dependencyMaterializationRequired })),
  )
})

test('does not restore a slot that was captured again after its preview', async () => {
  const { controller, checkpoints } = await recoverableProfile()
  const { previewId } = await controller.previewCheckpointRestore('slot-1')
  // The other two slots start out empty, so it can take three captures until slot-1 is written
  // again. The preview is unused, but the slot no longer holds what was confirmed.
  for (let start = 0; start < 3; start++) checkpoints.captureHealthy()
  await refused(controller.executeCheckpointRestore(previewId), 'preview-expired', {
    operationStage: 'checkpoint-restore',
  })
})

test.each(['switch', 'disposal'])('does nothing after a profile %s', async (ending) => {
  const { controller, idOf, world, hooks } = await recoverableProfile()
  const { previewId } = await controller.previewUninstall(idOf('broken'))
  // The controller belongs to the profile it was made for, so a new current name retires it just
  // as `dispose()` does, for reads as well as for changes.
  if (ending === 'switch') world.profileName = 'work'
  else controller.dispose()
  await refused(controller.executeUninstall(previewId), 'generation-changed')
  await refused(controller.snapshot(), 'generation-changed')
  expect(hooks.uninstallPlugin).not.toHaveBeenCalled()
})
