import type { Context } from '@tarnel-ai/korvel'
import { HOST_STOPPING_EVENT } from '../../contracts/host-events.ts'

export function announceStop(root: Context | undefined): void {
  root?.emit(HOST_STOPPING_EVENT)
}

/** Plugins are disposed one after another, and behind a slow one the turn of the others may never come. */
export async function stopRoot(root: Context | undefined): Promise<void> {
  announceStop(root)
  await root?.fiber.dispose()
}
